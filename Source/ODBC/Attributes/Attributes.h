#pragma once

#include <map>
#include <mutex>
#include <vector>

#include "ODBC/CInterface/Arguments.h"
#include "ODBC/ODBCTypes.h"
#include "Support/AttributeData.h"

namespace Kovra::ODBC {

// The attributes of one handle. Each kind of handle decides where a value lives: here, in the data source, or
// in a descriptor. Any thread may use it.
class Attributes {
 public:
  Attributes() = default;
  virtual ~Attributes() = default;
  Attributes(const Attributes&) = delete;
  Attributes& operator=(const Attributes&) = delete;

  virtual AttributeData GetAttribute(SQLINTEGER attribute) const = 0;
  virtual void SetAttribute(SQLINTEGER attribute, const ValueIn& value) = 0;

  // A listener gets every attribute that is set here, in the order of registration and under this object's
  // lock. It must take back its registration before it dies.
  void RegisterListener(Attributes& listener);
  void UnregisterListener(Attributes& listener);

 protected:
  virtual void OnAttributeChanged(SQLINTEGER attribute, const ValueIn& value) {
    SetAttribute(attribute, value);
  }
  void NotifyListeners(SQLINTEGER attribute, const ValueIn& value);

  mutable std::recursive_mutex m_lock;  // guards everything below
  std::map<SQLINTEGER, AttributeData> m_values;

 private:
  std::vector<Attributes*> m_listeners;
};

}  // namespace Kovra::ODBC
