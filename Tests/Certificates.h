#pragma once

#include <cstdlib>
#include <stdexcept>
#include <string>
#include <vector>

#include "TemporaryFolder.h"

namespace Kovra {

// A certificate authority (CA) for tests, which issues server certificates with the openssl program. Its
// files last as long as the object.
class Certificates {
 public:
  static inline const std::string kLocalHosts = "DNS:localhost,IP:127.0.0.1";
  static inline const std::string kNewKey = "-newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes ";
  // Ends of a certificate's validity, in the form YYYYMMDDHHMMSSZ.
  static inline const std::string kValid = "20991231000000Z", kExpired = "20010101000000Z";

  // Creates a root CA, or one whose own certificate comes from `issuer`.
  explicit Certificates(const Certificates* issuer = nullptr) {
    m_folder.Write("issued", "");
    m_folder.Write(
        "ca.conf",
        "[ca]\ndefault_ca=test\n[test]\ndatabase=issued\nnew_certs_dir=.\ncertificate=authority.pem\n"
        "private_key=authority.key\npolicy=names\ncopy_extensions=copy\nunique_subject=no\nserial=serial\n"
        "[names]\ncommonName=supplied\n");
    Run("req -x509 " + kNewKey + "-keyout authority.key -out authority.pem -days 2 -subj " +
        (issuer ? "/CN=Issuing -CA " + issuer->GetCaFile() + " -CAkey " +
                      issuer->m_folder.GetPath("authority.key")
                : "/CN=Root"));
  }

  std::string GetCaFile() const { return m_folder.GetPath("authority.pem"); }

  // Issues a server certificate. Returns the options that make the server double use it: "--tls", the
  // certificate file and the key file.
  std::vector<std::string> Issue(const std::string& hosts = kLocalHosts, const std::string& end = kValid,
                                 const std::string& newKey = kNewKey,
                                 const std::string& digest = "sha256") const {
    const std::string name = "server" + std::to_string(++m_count);
    Run("req " + newKey + "-keyout " + name +
        ".key -out request -subj /CN=server -addext subjectAltName=" + hosts);
    Run("ca -config ca.conf -batch -notext -rand_serial -startdate 20000101000000Z -enddate " + end +
        " -md " + digest + " -in request -out " + name + ".pem");
    return {"--tls", m_folder.GetPath(name + ".pem"), m_folder.GetPath(name + ".key")};
  }

 private:
  void Run(const std::string& arguments) const {
    const std::string command = "cd '" + m_folder.GetPath("") + "' && openssl " + arguments + " 2>errors";
    if (std::system(command.c_str()) != 0) throw std::runtime_error("openssl " + arguments + " failed");
  }

  TemporaryFolder m_folder;
  mutable int m_count = 0;
};

}  // namespace Kovra
