"""Writes ForeignTypes.parquet and OldTimestamps.parquet for TypesTest.cpp: values that Drill reads but can't write.
Needs pyarrow."""

from datetime import datetime
from decimal import Decimal
from pathlib import Path

import pyarrow as pa
import pyarrow.parquet


def write(name, columns, **options):
    pyarrow.parquet.write_table(pa.table(columns), Path(__file__).with_name(name), compression="none",
                                use_dictionary=False, write_statistics=False, store_schema=False, **options)


# The rows hold the lowest value, the highest value and NULL.
LIMITS = {
    "uint32": (pa.uint32(), 0, 2**32 - 1),
    "uint64": (pa.uint64(), 0, 2**64 - 1),
    "decimal76": (pa.decimal256(76, 6), Decimal("-" + "9" * 70 + ".999999"), Decimal("1" + "0" * 69 + ".000001")),
    "far_date": (pa.date32(), -5_000_000, 2_932_897),  # the highest value is 1 January 10000
    "far_timestamp": (pa.timestamp("ms"), -(10**15), 253_402_300_800_000),
}
write("ForeignTypes.parquet", {name: pa.array([low, high, None], type) for name, (type, low, high) in LIMITS.items()})
write("OldTimestamps.parquet", {"time": [datetime(2021, 6, 15), None, datetime(2022, 6, 15)]},
      use_deprecated_int96_timestamps=True)
