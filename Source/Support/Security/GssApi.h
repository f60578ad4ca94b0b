#pragma once

#include <gssapi/gssapi.h>

#include <string>
#include <utility>

#include "Support/Exceptions/SupportError.h"
#include "Support/ILogger.h"

// GSSAPI with Kerberos, as the classes of this folder call it.
namespace Kovra::Support::Gss {

// The functions of the system's library.
struct Api {
  decltype(&gss_accept_sec_context) acceptSecContext;
  decltype(&gss_acquire_cred) acquireCred;
  decltype(&gss_compare_name) compareName;
  decltype(&gss_delete_sec_context) deleteSecContext;
  decltype(&gss_display_name) displayName;
  decltype(&gss_display_status) displayStatus;
  decltype(&gss_import_name) importName;
  decltype(&gss_init_sec_context) initSecContext;
  decltype(&gss_inquire_cred) inquireCred;
  decltype(&gss_release_buffer) releaseBuffer;
  decltype(&gss_release_cred) releaseCred;
  decltype(&gss_release_name) releaseName;
};

// Loads the library at the first call. Throws "GSSAPILoadFailed" when there is none.
const Api& GetApi();

extern gss_OID_desc g_kerberos;
bool IsKerberos(gss_OID mechanism);

// How every function ends: what GSSAPI says, and what Kerberos says.
struct Status {
  OM_uint32 major = 0, minor = 0;

  bool IsError() const { return GSS_ERROR(major); }
  std::string GetText() const;
  // Logs "`what`: the text" and throws the error with the text if this is one.
  void Require(ILogger& log, const char* what, SupportErrorId error) const;
};

void Release(gss_name_t& name);
void Release(gss_cred_id_t& credential);
void Release(gss_ctx_id_t& context);

// What GSSAPI gives out and wants back.
template <class T>
class Owner {
 public:
  Owner() = default;
  Owner(Owner&& other) noexcept : m_value(std::exchange(other.m_value, nullptr)) {}
  Owner& operator=(Owner&& other) noexcept {
    std::swap(m_value, other.m_value);
    return *this;
  }
  ~Owner() {
    if (m_value) Release(m_value);
  }

  T Get() const { return m_value; }
  T* GetAddress() { return &m_value; }  // for the function that fills it

 private:
  T m_value = nullptr;
};
using Name = Owner<gss_name_t>;
using Credential = Owner<gss_cred_id_t>;
using Context = Owner<gss_ctx_id_t>;

// Bytes that go in; the text must outlive them.
inline gss_buffer_desc Wrap(const std::string& bytes) {
  return {bytes.size(), const_cast<char*>(bytes.data())};
}
// Bytes that came out, which this gives back.
std::string Take(gss_buffer_desc& buffer);

}  // namespace Kovra::Support::Gss
