// This module replaces the GTK module in tests, and runs a ScriptedDesktop. The environment variable
// SETUP_SCRIPT holds the script, and SETUP_RECORD names the file that receives the record. Without a script,
// it behaves as if there were no display.

#include <cstdlib>
#include <fstream>

#include "Halvo/ScriptedDesktop.h"

namespace Kovra::SetupWindow {
namespace {

class RecordedDesktop : public ScriptedDesktop {
 public:
  using ScriptedDesktop::ScriptedDesktop;
  ~RecordedDesktop() override {
    if (const char* file = std::getenv("SETUP_RECORD")) std::ofstream(file) << GetRecord();
  }
};

}  // namespace

extern "C" [[gnu::visibility("default")]] std::unique_ptr<IDesktop> KovraOpenDesktop(void*,
                                                                                     std::string& reason) {
  const char* const script = std::getenv("SETUP_SCRIPT");
  if (script) return std::make_unique<RecordedDesktop>(script);
  reason = "the test has no desktop";
  return nullptr;
}

}  // namespace Kovra::SetupWindow
