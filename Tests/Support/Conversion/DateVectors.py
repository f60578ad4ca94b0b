#!/usr/bin/env python3
"""Tells with Python's datetime which dates and times there are: DateVectors.py > DateVectors.inc"""

import random
from datetime import datetime

random.seed(2006)
EDGES = [(1, 1, 1, 0, 0, 0, 0), (9999, 12, 31, 23, 59, 59, 999999), (2024, 2, 29, 0, 0, 0, 0),
         (2023, 2, 29, 0, 0, 0, 0), (1900, 2, 29, 1, 2, 3, 0), (2000, 2, 29, 1, 2, 3, 400000),
         (2024, 4, 31, 0, 0, 0, 0), (2024, 13, 1, 0, 0, 0, 0), (2024, 1, 1, 24, 0, 0, 0), (2024, 1, 1, 0, 60, 0, 0)]


def random_fields():
    return (random.randint(1, 9999), random.randint(1, 12), random.randint(1, 31), random.randint(0, 23),
            random.randint(0, 59), random.randint(0, 59), random.choice([0, random.randrange(10**6)]))


print("// Written by DateVectors.py.")
for fields in EDGES + [random_fields() for _ in range(60)]:
    try:
        text = datetime(*fields).isoformat(" ")
    except ValueError:
        text = ""
    print("    {{" + ", ".join(map(str, fields[:6])) + f", {fields[6] * 1000}}}, \"{text}\"}},")
