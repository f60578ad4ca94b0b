// Measures saving a new DSN in an odbc.ini with 100 other DSNs, compared with the same number of direct calls
// of the installer library.

#include <benchmark/benchmark.h>
#include <odbcinst.h>

#include "DSI/Core/IDriver.h"
#include "DSI/Core/SharedSingletonManager.h"
#include "Halvo/Setup/DSNConfiguration.h"
#include "TemporaryFolder.h"

namespace {

class Configuration {
 public:
  Configuration() {
    std::string text;
    for (int i = 0; i < 100; ++i) {
      text += "[Source" + std::to_string(i) + "]\n";
      for (int j = 0; j < 20; ++j) text += "Setting" + std::to_string(j) + "=a value of some length\n";
      text += "\n";
    }
    m_folder.Write("odbcinst.ini", "");
    setenv("ODBCSYSINI", m_folder.GetPath("").c_str(), 1);
    setenv("ODBCINI", m_folder.Write("odbc.ini", text).c_str(), 1);
  }

 private:
  const Kovra::TemporaryFolder m_folder;
};
const Configuration kConfiguration;

void SaveDataSource(benchmark::State& state) {
  Kovra::DSI::SharedSingletonManager::Acquire();
  {
    Kovra::Halvo::DSNConfiguration configuration(u"Driver", Kovra::DSI::GetCurrentDriver()->GetDriverLog());
    configuration.LoadDefaults();
    configuration.SetDSN("New");
    for (auto _ : state) configuration.Save();
  }
  Kovra::DSI::SharedSingletonManager::Release();
}
BENCHMARK(SaveDataSource)->Unit(benchmark::kMillisecond);

void BareCalls(benchmark::State& state) {
  constexpr int kEntries = 12;  // the number of entries in a new DSN
  for (auto _ : state) {
    for (int i = 0; i < kEntries; ++i)
      SQLWritePrivateProfileString("New", ("Setting" + std::to_string(i)).c_str(), "value", "odbc.ini");
  }
}
BENCHMARK(BareCalls)->Unit(benchmark::kMillisecond);

}  // namespace
