#pragma once

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

namespace Kovra {

// Runs a test server as a child process. The server prints its address on its standard output and exits when
// its standard input is closed, so it never outlives this process.
class ServerProcess {
 public:
  explicit ServerProcess(std::vector<std::string> command) {
    int input[2], output[2];
    if (pipe2(input, O_CLOEXEC) != 0 || pipe2(output, O_CLOEXEC) != 0)
      throw std::runtime_error("Could not create a pipe.");
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, input[0], STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&actions, output[1], STDOUT_FILENO);
    std::vector<char*> arguments;
    for (std::string& argument : command) arguments.push_back(argument.data());
    arguments.push_back(nullptr);
    const int error = posix_spawn(&m_process, arguments[0], &actions, nullptr, arguments.data(), environ);
    posix_spawn_file_actions_destroy(&actions);
    close(input[0]);
    close(output[1]);
    m_input = input[1];
    m_output = fdopen(output[0], "r");
    if (error != 0) throw std::runtime_error("Could not start " + command[0]);
  }
  ~ServerProcess() {
    close(m_input);
    fclose(m_output);
    waitpid(m_process, nullptr, 0);
  }
  ServerProcess(const ServerProcess&) = delete;
  ServerProcess& operator=(const ServerProcess&) = delete;

  // Returns the server's next line of output without the newline, or an empty string if the server has
  // exited.
  std::string ReadLine() {
    std::string line;
    for (int c = getc(m_output); c != '\n' && c != EOF; c = getc(m_output)) line += static_cast<char>(c);
    return line;
  }

  // Reads lines of the form NAME=VALUE up to the next empty line.
  std::map<std::string, std::string> ReadVariables() {
    std::map<std::string, std::string> variables;
    for (std::string line = ReadLine(); !line.empty(); line = ReadLine()) {
      const std::size_t end = line.find('=');
      variables[line.substr(0, end)] = line.substr(end + 1);
    }
    if (variables.empty()) throw std::runtime_error("The server didn't start.");
    return variables;
  }

 private:
  pid_t m_process = 0;
  int m_input = -1;
  FILE* m_output = nullptr;
};

// Runs the server double, a Python program that speaks Drill's protocol and serves SQLite databases.
// Tests/DrillServer/DrillServer.py describes the options.
class ServerDouble {
 public:
  explicit ServerDouble(std::vector<std::string> options = {},
                        const std::string& dataFolder = DRIVER_FOLDER "/SampleData")
      : m_process(GetCommand(std::move(options), dataFolder)), port(m_process.ReadLine()) {}

 private:
  static std::vector<std::string> GetCommand(std::vector<std::string> options,
                                             const std::string& dataFolder) {
    options.insert(options.begin(), PROJECT_FOLDER "/Tests/DrillServer/DrillServer.py");
    options.push_back(dataFolder);
    return options;
  }

  ServerProcess m_process;

 public:
  const std::string port;
};

// Runs a Kerberos KDC with the user "ada" and the given services, such as "drill/localhost". The constructor
// sets the Kerberos environment variables of this process to use it.
class KerberosServer {
 public:
  explicit KerberosServer(const std::vector<std::string>& services) : m_process(GetCommand(services)) {
    for (const auto& [name, value] : m_process.ReadVariables()) setenv(name.c_str(), value.c_str(), 1);
  }

 private:
  static std::vector<std::string> GetCommand(const std::vector<std::string>& services) {
    std::vector<std::string> command{PROJECT_FOLDER "/Tests/KerberosServer.py", "ada"};
    command.insert(command.end(), services.begin(), services.end());
    return command;
  }

  ServerProcess m_process;
};

}  // namespace Kovra
