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

// One of the test servers, Tests/*.py: it says on its standard output how to reach it, and ends when its
// standard input does, so at the latest with this process.
class ServerProcess {
 public:
  explicit ServerProcess(std::vector<std::string> command) {
    int input[2], output[2];
    if (pipe2(input, O_CLOEXEC) != 0 || pipe2(output, O_CLOEXEC) != 0) throw std::runtime_error("no pipes");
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
    if (error != 0) throw std::runtime_error("can't start " + command[0]);
  }
  ~ServerProcess() {
    close(m_input);
    fclose(m_output);
    waitpid(m_process, nullptr, 0);
  }
  ServerProcess(const ServerProcess&) = delete;
  ServerProcess& operator=(const ServerProcess&) = delete;

  // Without its end; empty when the server has ended.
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

// A Drill server over the sample data. Tests/DrillServer/DrillServer.py has the options.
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

// Kerberos, with the user "ada" and some services ("drill/localhost"). The environment leads to it from now
// on.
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
