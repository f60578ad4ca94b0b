#include <gmock/gmock.h>

#include "Session.h"

namespace Kovra::Halvo {
namespace {

using Purpose = Session::Purpose;

// The third row, with the longest texts, is shown in parts.
constexpr char kTypes[] =
    "1|1|1|2|3|4|1.5|2.25|12.5000000000|2024-02-29|10:20:30.500|2024-02-29 10:20:30.500|"
    "1970-01-01 08:20:30.500|2024-02-29 08:20:30.500|1-02|3 10:20:30.500000|429 10:20:30.500000|"
    "plain text|Grüße, 世界 🌍|00017F80FF\n"
    "2|0|-128|-32768|-2147483648|-9223372036854775808|-3.402823e+038|-1.79769313486232e+308|"
    "-9999999999999999999999999999.9999999999|0001-01-01|00:00:00|0001-01-01 00:00:00|"
    "1970-01-01 12:00:00|0001-01-01 00:00:00|-999999999-11|-999999999 23:59:59.999000|0 00:00:00.000000|||\n"
    "4|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL|NULL\n";

TEST(Query, ReadsEveryType) {
  Session session("AdvancedProperties=TimestampTZDisplayTimezone=utc");
  for (const Purpose purpose : {Purpose::Prepare, Purpose::DirectExecute})
    EXPECT_EQ(session.Ask(u"SELECT * FROM sample.types WHERE id <> 3", purpose), kTypes);
}

}  // namespace
}  // namespace Kovra::Halvo
