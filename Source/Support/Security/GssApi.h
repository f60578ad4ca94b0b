#pragma once

#include <gssapi/gssapi.h>

#include <string>
#include <utility>

#include "Support/Exceptions/SupportError.h"
#include "Support/ILogger.h"

// A thin C++ wrapper for the system's GSSAPI library and its Kerberos mechanism.
namespace Kovra::Support::Gss {

// Pointers to the functions of the GSSAPI library, which is loaded at run time.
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

// Returns the functions, and loads the library on first use. Throws SupportException "GSSAPILoadFailed" if
// the library or a function is missing.
const Api& GetApi();

// The object identifier of the Kerberos 5 mechanism, 1.2.840.113554.1.2.2.
extern gss_OID_desc g_kerberos;
bool IsKerberos(gss_OID mechanism);

// The result of a GSSAPI call. `major` is the generic status code, and `minor` is the Kerberos status code.
struct Status {
  OM_uint32 major = 0, minor = 0;

  bool IsError() const { return GSS_ERROR(major); }
  std::string GetText() const;
  // If the status is an error, logs `what` with the status text and throws SupportException `error`.
  void Require(ILogger& log, const char* what, SupportErrorId error) const;
};

void Release(gss_name_t& name);
void Release(gss_cred_id_t& credential);
void Release(gss_ctx_id_t& context);

// Owns a GSSAPI handle and releases it on destruction.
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
  T* GetAddress() { return &m_value; }  // For use as an output parameter.

 private:
  T m_value = nullptr;
};
using Name = Owner<gss_name_t>;
using Credential = Owner<gss_cred_id_t>;
using Context = Owner<gss_ctx_id_t>;

// Returns an input buffer that refers to `bytes`, which must outlive it.
inline gss_buffer_desc Wrap(const std::string& bytes) {
  return {bytes.size(), const_cast<char*>(bytes.data())};
}
// Returns the contents of an output buffer, and releases the buffer.
std::string Take(gss_buffer_desc& buffer);

}  // namespace Kovra::Support::Gss
