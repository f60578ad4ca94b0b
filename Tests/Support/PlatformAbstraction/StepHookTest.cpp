#include "Support/PlatformAbstraction/StepHook.h"

#include <gtest/gtest.h>

#include <thread>

#include "StepHost.h"

namespace Kovra::Support {
namespace {

using StepHook::ReportStep;

// Reports three steps on a thread of its own and tells the host's side what it saw, until it hears no more.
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

TEST(StepHook, TellsTheHostWhereAThreadIs) {
  EXPECT_EQ(Watch("p:", [](WatchedThread& thread) { thread.Continue(); }), "p:one p:two p:three ");
}

TEST(StepHook, GivesUpWhenTheHostDoesNotPlayAlong) {
  EXPECT_EQ(Watch("", [](WatchedThread& thread) { thread.Continue(1); }), "one ");
  EXPECT_EQ(Watch("", [](WatchedThread& thread) { thread.Close(); }), "one ");
  // 999 bytes are the most, and "three" has two more than the others.
  EXPECT_EQ(Watch(std::string(997, 'x'), [](WatchedThread&) {}), "");
  EXPECT_EQ(Watch(std::string(996, 'x'), [](WatchedThread& thread) { thread.Continue(); }).size(), 2000u);
}

}  // namespace
}  // namespace Kovra::Support
