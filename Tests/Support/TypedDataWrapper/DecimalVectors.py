#!/usr/bin/env python3
"""Computes with Python's decimal what exact numerics have to give: DecimalVectors.py > DecimalVectors.inc"""

import random
from decimal import ROUND_DOWN, ROUND_HALF_UP, Context, Decimal, setcontext

setcontext(Context(prec=2000, Emax=99999, Emin=-99999))
random.seed(2005)
LIMIT = 2**448  # the first magnitude that doesn't fit

NINES = "9" * 134
EDGES = ["0", "-0.00", "1", "-1", "0.5", "-0.5", ".05", "1.50", "-1.235", "1.245", "127.9", "-128.5", "255.99",
         "12000", "1e20", "-1e-20", "18446744073709551615", "18446744073709551616", "-9223372036854775808",
         "-9223372036854775809", "0.99999999999999999999", "9" * 38, "1" + "0" * 38, NINES, "-0." + NINES,
         NINES[:70] + "." + NINES[70:], "5e-324", "1.7976931348623157e308", "1e400", "-1e-400"]


def random_number():
    digits = str(random.randrange(10 ** random.choice([1, 4, 18, 19, 20, 38, 60, 134])))
    text = random.choice(["", "-"]) + digits
    return text + random.choice(["", f"e{-random.randrange(len(digits) + 3)}"])


def read(text):
    """The value as an exact numeric keeps it: zeros at the end of a whole number are an exponent."""
    value = Decimal(text)
    return value if "." in text or value == 0 else value.normalize()


def plain(value):
    """The value with all its digits, which have to fit."""
    digits = "".join(map(str, value.as_tuple().digits))
    if int(digits) >= LIMIT:
        return "overflow"
    return format(abs(value) if value == 0 else value, "f")


def row(operation, a, b, expected):
    print("    {" + ", ".join(f'"{field}"' for field in (operation, a, b, expected)) + "},")


numbers = EDGES + [random_number() for _ in range(30)]
print("// Written by DecimalVectors.py.")
for a in numbers:
    value = read(a)
    b = random.choice(numbers)
    other = read(b)
    scale = random.choice([-1, 0, 1, 2, 5, 19, 37])
    unit = Decimal(1).scaleb(-scale)
    cut = value.quantize(unit, ROUND_DOWN)
    row("text", a, "", plain(value))
    row("whole", a, "", int(value))
    row("compare", a, b, (value > other) - (value < other))
    row("add", a, b, plain(value + other))
    row("subtract", a, b, plain(value - other))
    row("multiply", a, b, plain(value * other))
    row("round", a, scale, plain(value.quantize(unit, ROUND_HALF_UP)))
    row("cut", a, scale, "overflow" if scale < 0 and int(cut) != int(value) else plain(cut))
