#include "RealServer.h"

namespace Kovra {
namespace {

TEST_F(RealServer, AnErrorMessageGivesTheReasonBeforeTheQuery) {
  const std::string query = "SELECT '" + std::string(600, 'x') + "' FROM nowhere";
  for (const Execution execution : kExecutions) {
    EXPECT_EQ(Execute(application, query, execution), SQL_ERROR);
    EXPECT_THAT(application.GetError(), testing::ContainsRegex("'nowhere' not found.*SELECT 'xxx"))
        << execution;
  }
}

// The server can read and write the files of the user who runs the tests.
TEST_F(RealServer, RefusesAClientWithoutTheLogin) {
  EXPECT_THAT(TryConnect(MakeConnectionString(GetServerVariable("DRILL_SERVER"))),
              testing::StartsWith("28000"));
}

}  // namespace
}  // namespace Kovra
