#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Connecting.h"

namespace Kovra {
namespace {

using testing::HasSubstr;

// Returns the ZooKeeper registration of a server in the state "online".
std::string Online(const ServerDouble& server) { return "127.0.0.1:" + server.port + ":1"; }

// Returns `others`, followed by `count` copies of `member`.
Options Repeat(std::size_t count, const std::string& member, Options others = {}) {
  others.insert(others.end(), count, member);
  return others;
}

// Tries to connect with a handshake timeout of 2 seconds, because the driver waits for a silent server for a
// part of that time. If the outcome isn't the expected one, the machine may be busy, so another attempt has
// more time. Returns the outcomes of the attempts.
std::vector<std::string> TryConnectTwice(const std::string& connectionString, const std::string& expected) {
  std::vector<std::string> outcomes;
  for (const char* timeout : {"2", "30"}) {
    outcomes.push_back(
        TryConnect("AdvancedProperties={HandshakeTimeout=" + std::string(timeout) + "};" + connectionString));
    if (outcomes.back().find(expected) != std::string::npos) break;
  }
  return outcomes;
}

// The driver tries the servers in random order. A cluster has many faulty servers and one working server, so
// that a faulty one is usually tried first.
TEST(Cluster, ConnectsToAnyWorkingMemberOrReportsTheReason) {
  const ServerDouble healthy, slow({"--handshake-delay", "0.3"}), silent({"--fault", "silence@0"}),
      stalling({"--fault", "silence@2"}), restarting({"--fault", "close@1"}), newer({"--rpc-version", "6"});
  const struct {
    Options members;
    const char* outcome;
  } cases[] = {
      {Repeat(20, Online(slow)), "connected"},
      {Repeat(19, Online(silent), {Online(slow)}), "connected"},
      {Repeat(19, Online(stalling), {Online(slow)}), "connected"},
      {Repeat(19, Online(restarting), {Online(healthy)}), "connected"},
      {Repeat(19, Online(newer), {Online(healthy)}), "connected"},
      {{"damaged", "empty", Online(healthy)}, "connected"},
      {{"damaged", "empty", "127.0.0.1:0:1", "127.0.0.1:65537:1"}, "No server is online"},
      {{std::string(256, 'a') + ":31010:1"}, "No server is online"},
      {Repeat(3, Online(silent)), "didn't respond within"},
      {Repeat(19, "127.0.0.1:1:1", {Online(newer)}), "different RPC protocol version"},
      // No name server is asked for a host name that begins with a hyphen.
      {{"-node7.invalid:31010:1"}, "The host '-node7.invalid' can't be found"},
  };
  Options registrations;
  for (std::size_t i = 0; i < std::size(cases); ++i) {
    for (const std::string& member : cases[i].members)
      registrations.push_back("/drill/" + std::to_string(i) + "=" + member);
  }
  const ZooKeeperServer zooKeeper(registrations);
  for (std::size_t i = 0; i < std::size(cases); ++i)
    EXPECT_THAT(TryConnectTwice(zooKeeper.GetConnectionString(std::to_string(i)), cases[i].outcome).back(),
                HasSubstr(cases[i].outcome))
        << "case " << i;
}

TEST(Cluster, ReadsTheQuorumSettingsAndReportsZooKeepersFailures) {
  // A ZooKeeper without a quorum accepts a connection and closes it. The server double can imitate it,
  // because it does the same when it receives a ZooKeeper request.
  const ServerDouble server, withoutQuorum, silent({"--fault", "silence@0"});
  const ZooKeeperServer zooKeeper({"/drill/one=" + Online(server)});
  const std::string member = zooKeeper.GetAddress();
  const struct {
    std::string quorum, id, outcome;
  } cases[] = {
      {"127.0.0.1:1, " + member + " ,127.0.0.1:2", "one", "connected"},
      {"127.0.0.1:" + silent.port + "," + member, "one", "connected"},
      {member, "drill/one", "connected"},
      {member, "/drill/one/", "connected"},
      {member + ",-nowhere.invalid:2181", "two", "/drill/two doesn't exist"},
      {"127.0.0.1:1", "one", "Connection refused"},
      {"127.0.0.1:" + withoutQuorum.port, "one", "no quorum"},
      {"127.0.0.1:" + silent.port, "one", "in time"},
  };
  for (const auto& test : cases)
    EXPECT_THAT(
        TryConnectTwice(zooKeeper.GetConnectionString(test.id, "ZKQuorum=" + test.quorum), test.outcome)
            .back(),
        HasSubstr(test.outcome))
        << test.quorum << " " << test.id;
}

// The servers delay their handshake, so that several connection attempts overlap. The client tries only 60 of
// them at once.
TEST(Cluster, SendsARefusedPasswordOnlyOnce) {
  const ServerDouble current({"--user", "ada:secret", "--handshake-delay", "0.3"}),
      old({"--user", "ada:secret", "--handshake-delay", "0.3", "--version", "1.9.0"});
  const ZooKeeperServer zooKeeper(Repeat(20, "/drill/" + current.port + "=" + Online(current),
                                         Repeat(130, "/drill/" + old.port + "=" + Online(old))));
  for (const ServerDouble* server : {&current, &old}) {
    const std::vector<std::string> outcomes =
        TryConnectTwice(zooKeeper.GetConnectionString(server->port, "PWD=wrong;" + kPlainLogin), "28000");
    EXPECT_THAT(outcomes.back(), testing::StartsWith("28000"));
    Application observer(LocalConnectionString(server->port, kPlainLogin));
    ASSERT_EQ(observer.Execute("SELECT * FROM protocol.counters"), SQL_SUCCESS);
    ASSERT_EQ(SQLFetch(observer.statement), SQL_SUCCESS);
    EXPECT_LE(std::stoul(observer.GetText(2)), outcomes.size());
  }
}

}  // namespace
}  // namespace Kovra
