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

  Certificates() {
    Run("req -x509 " + kNewKey +
        "-keyout authority.key -out authority.pem -subj '/CN=Test authority' -days 2");
  }

  std::string GetCaFile() const { return m_folder.GetPath("authority.pem"); }

  // Issues a server certificate. Returns the options that make the server double use it: "--tls", the
  // certificate file and the key file. A negative number of days gives an expired certificate.
  std::vector<std::string> Issue(const std::string& hosts = kLocalHosts, int days = 2,
                                 const std::string& newKey = kNewKey,
                                 const std::string& digest = "sha256") const {
    const std::string name = "server" + std::to_string(++m_count);
    Run("req " + newKey + "-keyout " + name +
        ".key -out request -subj /CN=server -addext subjectAltName=" + hosts);
    Run("x509 -req -in request -copy_extensions copy -CA authority.pem -CAkey authority.key -out " + name +
        ".pem -days " + std::to_string(days) + " -" + digest);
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
