/*
 * Checks how the driver numbers, validates, reuses and frees its handles, and which order of calls
 * an environment demands for its attributes. The helpers allocate handles and read the SQLSTATE of
 * the first diagnostic record, so a test can compare both with fixed values. The driver is shared
 * state: it runs while an environment exists, and TestDriver::s_count must be back at 0 once the
 * last one is freed. Freeing an environment frees its connections too, which several tests use to
 * clean up. Two tests repeat the same calls from several threads.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "DSI/TestDataSource.h"
#include "ODBC/ODBCTypes.h"

// These tests call the exported functions directly, as a driver manager does.
namespace Kovra::ODBC {
namespace {

using DSI::TestDriver;

// The ids of two nonstandard environment attributes.
constexpr SQLINTEGER kApplicationKey = 203, kDriverUnicodeType = 1065;

// A failure is reported without ending the test, so the caller then goes on with the handle as
// SQLAllocHandle left it.
SQLHANDLE Allocate(SQLSMALLINT type, SQLHANDLE parent) {
  SQLHANDLE handle = nullptr;
  EXPECT_EQ(SQLAllocHandle(type, parent, &handle), SQL_SUCCESS);
  return handle;
}

// Sets the version at once because the environment refuses other attributes with HY010 until that
// is done. The number travels in the pointer argument itself, so it is widened to SQLLEN before
// the cast.
SQLHANDLE AllocateEnvironment(SQLINTEGER version = SQL_OV_ODBC3) {
  const SQLHANDLE environment = Allocate(SQL_HANDLE_ENV, nullptr);
  EXPECT_EQ(SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQLLEN{version}), 0), SQL_SUCCESS);
  return environment;
}

// If there is no record, the buffer keeps its initial text and the result is "none". Six
// characters hold a five-character SQLSTATE and its terminator.
std::string GetState(SQLSMALLINT type, SQLHANDLE handle) {
  SQLCHAR state[6] = "none";
  SQLGetDiagRec(type, handle, 1, state, nullptr, nullptr, 0, nullptr);
  return reinterpret_cast<char*>(state);
}

// Handles are plain numbers and not addresses, so a test can build valid, stale and invented ones
// without any memory behind them.
SQLHANDLE ToHandle(std::uintptr_t value) { return reinterpret_cast<SQLHANDLE>(value); }

// The exact numbers assume that numbering starts at 1, so a handle left over from an earlier test
// in the same process would shift them.
TEST(Handles, AreSmallNumbersThatAreReusedOldestFirst) {
  const SQLHANDLE environment = AllocateEnvironment();
  EXPECT_EQ(environment, ToHandle(1));
  EXPECT_EQ(Allocate(SQL_HANDLE_DBC, environment), ToHandle(2));
  EXPECT_EQ(Allocate(SQL_HANDLE_DBC, environment), ToHandle(3));
  EXPECT_EQ(Allocate(SQL_HANDLE_DBC, environment), ToHandle(4));
  for (std::uintptr_t handle : {3, 2})
    EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_DBC, ToHandle(handle)), SQL_SUCCESS);
  // Handle 3 was freed before 2, which tells the possible orders apart: reuse of the newest or of
  // the lowest number would return 2 first. With both taken again, numbering continues at 5.
  for (std::uintptr_t handle : {3, 2, 5}) EXPECT_EQ(Allocate(SQL_HANDLE_DBC, environment), ToHandle(handle));
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_ENV, environment), SQL_SUCCESS);  // also frees its connections
  EXPECT_EQ(TestDriver::s_count, 0);
}

TEST(Handles, AreRejectedWhenInvalid) {
  const SQLHANDLE environment = AllocateEnvironment();
  const SQLHANDLE connection = Allocate(SQL_HANDLE_DBC, environment);
  const SQLHANDLE freed = Allocate(SQL_HANDLE_DBC, environment);
  SQLFreeHandle(SQL_HANDLE_DBC, freed);

  // This value matches a valid handle in its lower 32 bits only.
  const SQLHANDLE high = ToHandle(reinterpret_cast<std::uintptr_t>(connection) | std::uintptr_t{1} << 32);
  // In order: null, a freed handle, a value too large to be a handle, a handle of another type,
  // and a value with all bits set.
  for (SQLHANDLE handle : {SQLHANDLE{}, freed, high, environment, ToHandle(-1)}) {
    SCOPED_TRACE(handle);
    EXPECT_EQ(SQLDisconnect(handle), SQL_INVALID_HANDLE);
    EXPECT_EQ(SQLGetConnectAttr(handle, SQL_ATTR_AUTOCOMMIT, nullptr, 0, nullptr), SQL_INVALID_HANDLE);
    EXPECT_EQ(SQLEndTran(SQL_HANDLE_DBC, handle, SQL_COMMIT), SQL_INVALID_HANDLE);
    EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_DBC, handle), SQL_INVALID_HANDLE);
    EXPECT_EQ(SQLGetDiagField(SQL_HANDLE_DBC, handle, 0, SQL_DIAG_NUMBER, nullptr, 0, nullptr),
              SQL_INVALID_HANDLE);
    // The output starts with a value other than null, so the null below proves that a failed
    // allocation clears it.
    SQLHANDLE output = ToHandle(77);
    EXPECT_EQ(SQLAllocHandle(SQL_HANDLE_STMT, handle, &output), SQL_INVALID_HANDLE);
    EXPECT_EQ(output, nullptr);
  }
  // A valid connection must also be refused where a statement, a descriptor or an unknown handle
  // type is expected.
  EXPECT_EQ(SQLFetch(connection), SQL_INVALID_HANDLE);
  EXPECT_EQ(SQLEndTran(SQL_HANDLE_STMT, connection, SQL_COMMIT), SQL_INVALID_HANDLE);
  EXPECT_EQ(SQLCopyDesc(connection, connection), SQL_INVALID_HANDLE);
  EXPECT_EQ(SQLGetDiagRec(7, connection, 1, nullptr, nullptr, nullptr, 0, nullptr), SQL_INVALID_HANDLE);
  // An unknown type is an ordinary error here, whereas SQLGetDiagRec above reports an invalid
  // handle for one.
  EXPECT_EQ(SQLFreeHandle(99, connection), SQL_ERROR);

  // The count is overwritten with -1 although the handle is invalid, so a caller that ignores the
  // result does not read its old value.
  SQLLEN rowCount = 5;
  EXPECT_EQ(SQLRowCount(connection, &rowCount), SQL_INVALID_HANDLE);
  EXPECT_EQ(rowCount, -1);

  SQLFreeHandle(SQL_HANDLE_ENV, environment);
  EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_ENV, environment), SQL_INVALID_HANDLE);
  EXPECT_EQ(SQLFetch(environment), SQL_INVALID_HANDLE);
  EXPECT_EQ(TestDriver::s_count, 0);  // a stale handle does not start the driver
}

TEST(Handles, RequireAValidParentAndAnOutputPointer) {
  // An environment has no parent, so any parent other than null is invalid.
  SQLHANDLE output = ToHandle(77);
  EXPECT_EQ(SQLAllocHandle(SQL_HANDLE_ENV, ToHandle(5), &output), SQL_INVALID_HANDLE);
  EXPECT_EQ(output, nullptr);
  EXPECT_EQ(SQLAllocHandle(99, nullptr, &output), SQL_ERROR);
  EXPECT_EQ(SQLAllocHandle(SQL_HANDLE_ENV, nullptr, nullptr), SQL_ERROR);
  EXPECT_EQ(TestDriver::s_count, 0);

  const SQLHANDLE environment = AllocateEnvironment();
  EXPECT_EQ(SQLAllocHandle(SQL_HANDLE_DBC, environment, nullptr), SQL_ERROR);
  // With a valid parent there is a handle that can hold the diagnostic record. The failed calls
  // above had none.
  EXPECT_EQ(GetState(SQL_HANDLE_ENV, environment), "HY009");
  SQLFreeHandle(SQL_HANDLE_ENV, environment);
}

TEST(Handles, CanBeAllocatedAfterAFailedStart) {
  TestDriver::s_failsToStart = true;
  SQLHANDLE environment = ToHandle(77);
  // No environment exists yet to hold a diagnostic record, so the reason for the failure is
  // expected on stderr.
  testing::internal::CaptureStderr();
  EXPECT_EQ(SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &environment), SQL_ERROR);
  EXPECT_NE(testing::internal::GetCapturedStderr().find("FuncNotSupported"), std::string::npos);
  EXPECT_EQ(environment, nullptr);
  // The flag is static and must be reset before the next allocation, which has to start the driver
  // again.
  TestDriver::s_failsToStart = false;
  SQLFreeHandle(SQL_HANDLE_ENV, AllocateEnvironment());
  EXPECT_EQ(TestDriver::s_count, 0);
}

TEST(Handles, PassLocalCredentialsToConnectionsOnRequest) {
  const SQLHANDLE environment = AllocateEnvironment();
  Allocate(SQL_HANDLE_DBC, environment);
  EXPECT_FALSE(DSI::TestEnvironment::s_hasCredentials);
  // The property is read when a connection is allocated: the first connection got no credentials,
  // and only the second one does. It can be set only now because the driver runs only while an
  // environment exists.
  DSI::GetCurrentDriver()->Set(DSI::DSI_DRIVER_LOCAL_CREDENTIALS, 1);
  Allocate(SQL_HANDLE_DBC, environment);
  EXPECT_TRUE(DSI::TestEnvironment::s_hasCredentials);
  SQLFreeHandle(SQL_HANDLE_ENV, environment);
}

TEST(Handles, CanBeAllocatedAndFreedConcurrently) {
  std::vector<std::thread> threads;
  // Each thread frees its environment at the end of a round, so the driver may stop and start
  // again while other threads allocate.
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([] {
      for (int round = 0; round < 100; ++round) {
        const SQLHANDLE environment = AllocateEnvironment();
        SQLHANDLE connection = Allocate(SQL_HANDLE_DBC, environment);
        SQLINTEGER version = 0;
        EXPECT_EQ(SQLGetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, &version, 0, nullptr), SQL_SUCCESS);
        EXPECT_EQ(version, SQL_OV_ODBC3);
        EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_DBC, connection), SQL_SUCCESS);
        EXPECT_EQ(SQLFreeHandle(SQL_HANDLE_ENV, environment), SQL_SUCCESS);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(TestDriver::s_count, 0);
}

// Some applications free a handle that another thread is still using. Every call must still return.
TEST(Handles, MayBeFreedWhileOtherThreadsUseThem) {
  // Both are atomic because the main thread replaces them while the workers read them. A worker
  // may still combine a new environment with an old connection.
  std::atomic<SQLHANDLE> environment = AllocateEnvironment(),
                         connection = Allocate(SQL_HANDLE_DBC, environment);
  std::atomic<bool> isDone = false;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      SQLCHAR text[50];
      SQLINTEGER length;
      // The results are ignored, since each call may find its handle valid, freed or already
      // reused.
      while (!isDone) {
        SQLGetEnvAttr(environment, SQL_ATTR_CONNECTION_POOLING, text, sizeof text, &length);
        SQLGetConnectAttr(connection, SQL_ATTR_CURRENT_CATALOG, text, sizeof text, &length);
        SQLGetDiagRec(SQL_HANDLE_DBC, connection, 1, text, &length, nullptr, 0, nullptr);
        SQLEndTran(SQL_HANDLE_ENV, environment, SQL_COMMIT);
        SQLHANDLE added = nullptr;
        SQLAllocHandle(SQL_HANDLE_DBC, environment, &added);  // freed with the environment
      }
    });
  }
  for (int round = 0; round < 200; ++round) {
    SQLFreeHandle(SQL_HANDLE_DBC, connection);
    SQLFreeHandle(SQL_HANDLE_ENV, environment);
    // AllocateEnvironment would not do here, because it expects that setting the version succeeds.
    environment = Allocate(SQL_HANDLE_ENV, nullptr);
    // This fails if another thread has already allocated a connection.
    SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, SQLPOINTER(SQL_OV_ODBC3), 0);
    connection = Allocate(SQL_HANDLE_DBC, environment);
  }
  // The workers must have ended before the last environment is freed. Otherwise they could still
  // be adding connections to it.
  isDone = true;
  for (std::thread& thread : threads) thread.join();
  SQLFreeHandle(SQL_HANDLE_ENV, environment);
  EXPECT_EQ(TestDriver::s_count, 0);
}

TEST(Environment, RequiresTheODBCVersionBeforeOtherAttributes) {
  const SQLHANDLE environment = Allocate(SQL_HANDLE_ENV, nullptr);
  const auto set = [&](SQLINTEGER attribute, std::uintptr_t value) {
    return SQLSetEnvAttr(environment, attribute, ToHandle(value), 0);
  };
  // Until the version is set, other attributes can be neither written nor read.
  SQLUINTEGER value;
  EXPECT_EQ(set(SQL_ATTR_CONNECTION_POOLING, SQL_CP_ONE_PER_HENV), SQL_ERROR);
  EXPECT_EQ(GetState(SQL_HANDLE_ENV, environment), "HY010");
  EXPECT_EQ(SQLGetEnvAttr(environment, SQL_ATTR_CONNECTION_POOLING, &value, 0, nullptr), SQL_ERROR);
  EXPECT_EQ(set(SQL_ATTR_ODBC_VERSION, 5), SQL_ERROR);
  EXPECT_EQ(GetState(SQL_HANDLE_ENV, environment), "HY024");
  // The version itself can be read before it is set, and is then SQL_OV_ODBC3.
  SQLINTEGER version;
  EXPECT_EQ(SQLGetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, &version, 0, nullptr), SQL_SUCCESS);
  EXPECT_EQ(version, SQL_OV_ODBC3);  // the invalid version did not reach the data source

  EXPECT_EQ(set(SQL_ATTR_ODBC_VERSION, SQL_OV_ODBC3_80), SQL_SUCCESS);
  EXPECT_EQ(set(SQL_ATTR_CONNECTION_POOLING, SQL_CP_ONE_PER_HENV), SQL_SUCCESS);
  EXPECT_EQ(SQLGetEnvAttr(environment, SQL_ATTR_CONNECTION_POOLING, &value, 0, nullptr), SQL_SUCCESS);
  EXPECT_EQ(value, SQL_CP_ONE_PER_HENV);
  EXPECT_EQ(SQLGetEnvAttr(environment, kDriverUnicodeType, &value, 0, nullptr), SQL_SUCCESS);
  EXPECT_EQ(value, 1u);  // UTF-16
  // The encoding can be read but not changed.
  EXPECT_EQ(set(kDriverUnicodeType, 1), SQL_ERROR);
  // The umlaut shows that the text passes through as UTF-16. The size given for reading is in
  // bytes, 40 for these 20 characters.
  char16_t key[] = u"Schlüssel", text[20];
  EXPECT_EQ(SQLSetEnvAttr(environment, kApplicationKey, key, SQL_NTS), SQL_SUCCESS);
  EXPECT_EQ(SQLGetEnvAttr(environment, kApplicationKey, text, sizeof text, nullptr), SQL_SUCCESS);
  EXPECT_EQ(text, std::u16string_view(key));
  // An unknown attribute gives SQL_NO_DATA and leaves no diagnostic record.
  EXPECT_EQ(SQLGetEnvAttr(environment, 4711, &value, 0, nullptr), SQL_NO_DATA);
  EXPECT_EQ(GetState(SQL_HANDLE_ENV, environment), "none");
  EXPECT_EQ(set(SQL_ATTR_OUTPUT_NTS, SQL_FALSE), SQL_ERROR);
  EXPECT_EQ(GetState(SQL_HANDLE_ENV, environment), "HYC00");

  // From here on the version is fixed, because the environment has a connection.
  const SQLHANDLE connection = Allocate(SQL_HANDLE_DBC, environment);
  EXPECT_EQ(set(SQL_ATTR_ODBC_VERSION, SQL_OV_ODBC3), SQL_ERROR);
  EXPECT_EQ(GetState(SQL_HANDLE_ENV, environment), "HY010");
  // 2 is neither SQL_COMMIT (0) nor SQL_ROLLBACK (1).
  EXPECT_EQ(SQLEndTran(SQL_HANDLE_ENV, environment, 2), SQL_ERROR);
  EXPECT_EQ(GetState(SQL_HANDLE_ENV, environment), "HY012");
  EXPECT_EQ(SQLEndTran(SQL_HANDLE_ENV, environment, SQL_COMMIT), SQL_SUCCESS);
  SQLFreeHandle(SQL_HANDLE_DBC, connection);
  SQLFreeHandle(SQL_HANDLE_ENV, environment);
}

}  // namespace
}  // namespace Kovra::ODBC
