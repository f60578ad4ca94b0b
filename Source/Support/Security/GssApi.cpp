#include "Support/Security/GssApi.h"

#include <dlfcn.h>

#include <cstring>

#include "Support/Exceptions/SupportExceptions.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Support::Gss {

namespace {

// The library is never unloaded (RTLD_NODELETE), because it keeps thread-specific data.
Api Load() {
  void* const library = dlopen("libgssapi_krb5.so.2", RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
  Api api{};
  const auto find = [&]<class Function>(Function*& function, const char* name) {
    function = library ? reinterpret_cast<Function*>(dlsym(library, name)) : nullptr;
    if (function) return;
    KOVRA_TRACE(1, "%s", dlerror());
    KOVRA_THROW(SupportException(QK_ERR_GSSAPI_LOAD_FAILED));
  };
  find(api.acceptSecContext, "gss_accept_sec_context");
  find(api.acquireCred, "gss_acquire_cred");
  find(api.compareName, "gss_compare_name");
  find(api.deleteSecContext, "gss_delete_sec_context");
  find(api.displayName, "gss_display_name");
  find(api.displayStatus, "gss_display_status");
  find(api.importName, "gss_import_name");
  find(api.initSecContext, "gss_init_sec_context");
  find(api.inquireCred, "gss_inquire_cred");
  find(api.releaseBuffer, "gss_release_buffer");
  find(api.releaseCred, "gss_release_cred");
  find(api.releaseName, "gss_release_name");
  return api;
}

void AppendText(std::string& text, OM_uint32 code, int type) {
  OM_uint32 next = 0;
  do {
    OM_uint32 minor;
    gss_buffer_desc message{};
    if (GSS_ERROR(GetApi().displayStatus(&minor, code, type, &g_kerberos, &next, &message))) return;
    if (!text.empty()) text += "; ";
    text += Take(message);
  } while (next != 0);
}

}  // namespace

const Api& GetApi() {
  static const Api api = Load();
  return api;
}

gss_OID_desc g_kerberos{9, const_cast<char*>("\x2A\x86\x48\x86\xF7\x12\x01\x02\x02")};

bool IsKerberos(gss_OID mechanism) {
  return mechanism && mechanism->length == g_kerberos.length &&
         std::memcmp(mechanism->elements, g_kerberos.elements, g_kerberos.length) == 0;
}

std::string Status::GetText() const {
  std::string text;
  AppendText(text, major, GSS_C_GSS_CODE);
  if (minor != 0) AppendText(text, minor, GSS_C_MECH_CODE);
  return text;
}

void Status::Require(ILogger& log, const char* what, SupportErrorId error) const {
  if (!IsError()) return;
  const std::string text = GetText();
  log.Log(LogLevel::Error, "Kovra::Support", "Gss", "Require", "%s: %s", what, text.c_str());
  KOVRA_THROW(SupportException(error, {Utf8ToWString(text)}));
}

void Release(gss_name_t& name) {
  OM_uint32 minor;
  GetApi().releaseName(&minor, &name);
}

void Release(gss_cred_id_t& credential) {
  OM_uint32 minor;
  GetApi().releaseCred(&minor, &credential);
}

void Release(gss_ctx_id_t& context) {
  OM_uint32 minor;
  GetApi().deleteSecContext(&minor, &context, nullptr);
}

std::string Take(gss_buffer_desc& buffer) {
  const std::string bytes(static_cast<const char*>(buffer.value), buffer.length);
  OM_uint32 minor;
  GetApi().releaseBuffer(&minor, &buffer);
  return bytes;
}

}  // namespace Kovra::Support::Gss
