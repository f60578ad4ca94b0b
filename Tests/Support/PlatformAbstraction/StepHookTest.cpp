#include "Support/PlatformAbstraction/StepHook.h"

#include <gtest/gtest.h>

#include <thread>

#include "StepHost.h"

namespace Kovra::Support {
namespace {

using StepHook::ReportStep;

// Reports three steps on a new thread, and calls `answer` for each step that arrives. Returns the names of
// the received steps, separated by spaces.
template <class Answer>
std::string Watch(const std::string& prefix, Answer&& answer) {
  StepHook::Initialize();
  WatchedThread watched(prefix);
  std::thread thread([&] {
    watched.Attach();
    for (const char* name : {"one", "two", "three"}) ReportStep(name);
    watched.Detach();
    ReportStep("unwatched");
  });
  std::string steps;
  for (int i = 0; i < 3; ++i) {
    const std::string name = watched.WaitForStep();
    if (name.empty()) break;
    steps += name + ' ';
    answer(watched);
  }
  thread.join();
  return steps;
}

TEST(StepHook, ReportsEachStepToTheTestProgram) {
  EXPECT_EQ(Watch("p:", [](WatchedThread& thread) { thread.Continue(); }), "p:one p:two p:three ");
}

TEST(StepHook, StopsReportingAfterAProtocolError) {
  EXPECT_EQ(Watch("", [](WatchedThread& thread) { thread.Continue(1); }), "one ");
  EXPECT_EQ(Watch("", [](WatchedThread& thread) { thread.Close(); }), "one ");
  // A message holds at most 999 bytes. With a prefix of 997 bytes, no step's name fits. With 996 bytes, only
  // "three" is too long.
  EXPECT_EQ(Watch(std::string(997, 'x'), [](WatchedThread&) {}), "");
  EXPECT_EQ(Watch(std::string(996, 'x'), [](WatchedThread& thread) { thread.Continue(); }).size(), 2000u);
}

}  // namespace
}  // namespace Kovra::Support
