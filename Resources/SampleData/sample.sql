-- The schema "sample" has one table with a column of every type. Its rows hold ordinary values, minimums, maximums and
-- NULLs.
-- Type names that contain TO need quotes. DECIMAL TEXT makes SQLite store a decimal as a string, with all its digits.
CREATE TABLE types(
  id INTEGER NOT NULL,
  a_boolean BOOLEAN,
  a_tinyint TINYINT,
  a_smallint SMALLINT,
  an_integer INTEGER,
  a_bigint BIGINT,
  a_float FLOAT,
  a_double DOUBLE,
  a_decimal DECIMAL TEXT(38,10),
  a_date DATE,
  a_time TIME,
  a_timestamp TIMESTAMP,
  a_time_tz TIME WITH TIME ZONE,
  a_timestamp_tz TIMESTAMP WITH TIME ZONE,
  an_interval_year "INTERVAL YEAR TO MONTH",
  an_interval_day "INTERVAL DAY TO SECOND",
  an_interval INTERVAL,
  a_varchar CHARACTER VARYING(100),
  a_national_varchar NATIONAL CHARACTER VARYING(100),
  a_varbinary BINARY VARYING(100));

INSERT INTO types VALUES
  (1, TRUE, 1, 2, 3, 4, 1.5, 2.25, '12.5000000000', '2024-02-29', '10:20:30.500', '2024-02-29 10:20:30.500',
    '10:20:30.500+02:00', '2024-02-29 10:20:30.500+02:00', '1-2', '3 10:20:30.500', '1-2-3 10:20:30.500',
    'plain text', 'Grüße, 世界 🌍', x'00017F80FF'),
  (2, FALSE, -128, -32768, -2147483648, -9223372036854775808, -3.4028234663852886e38, -1.7976931348623157e308,
    '-9999999999999999999999999999.9999999999', '0001-01-01', '00:00:00.000', '0001-01-01 00:00:00.000',
    '00:00:00.000-12:00', '0001-01-02 00:00:00.000Z', '-999999999-11', '-999999999 23:59:59.999',
    '0-0-0 00:00:00.000', '', '', x''),
  (3, TRUE, 127, 32767, 2147483647, 9223372036854775807, 3.4028234663852886e38, 1.7976931348623157e308,
    '9999999999999999999999999999.9999999999', '9999-12-31', '23:59:59.999', '9999-12-31 23:59:59.999',
    '23:59:59.999+14:00', '9999-12-30 23:59:59.999Z', '999999999-11', '999999999 23:59:59.999',
    '99-11-30 23:59:59.999', printf('%.100c', 'x'), printf('%.100c', 'x'), zeroblob(100)),
  (4, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL);
