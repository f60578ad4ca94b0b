#pragma once

#include <map>
#include <mutex>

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

 protected:
  mutable std::mutex m_lock;
  std::map<SQLINTEGER, AttributeData> m_values;  // guarded by m_lock
};

}  // namespace Kovra::ODBC
