#!/usr/bin/env python3
"""Checks the log files of a folder and prints what they say.

usage: check_logs.py FOLDER [POINTER_SIZE]

Recomputes the integrity code of every line of every text log, and rebuilds every message of the structured
logs. Prints one line for each text log (its name, lines and times that it was opened) and one for each
structured message (file, thread, tags, level, server time and text, separated by tabs). Ends with 1 when a
code is wrong or a file is damaged. Shares no code with the library.
"""

import datetime
import hashlib
import pathlib
import re
import struct
import sys

WORD = 0xFFFFFFFF
GENERATOR_START = 161803398
LINE = re.compile(rb"(#[0-9A-F]{4}) #([0-9A-F]{8})( \d\d/\d\d \d\d:\d\d:\d\d\.\d{3} \| \d\d:\d\d:\d\d\.\d{3} : .*)\r")


class Generator:
    def __init__(self, seed):
        previous, current = (GENERATOR_START - seed) & WORD, 1
        self.table = [0] * 54 + [previous]
        for i in range(1, 54):
            self.table[21 * i % 55] = current
            previous, current = current, (previous - current) & WORD
        for _ in range(4):
            for k in range(1, 55):
                self.table[k] = (self.table[k] - self.table[1 + (k + 30) % 54]) & WORD
        self.first, self.second = 0, 21

    def next(self):
        self.first = self.first % 54 + 1
        self.second = self.second % 54 + 1
        difference = (self.table[self.first] - self.table[self.second]) & WORD
        return int(difference / 4294967295.0 * WORD)


def integrity_code(line, running_sum):
    generator = Generator(sum(line) & WORD)
    low, high = generator.next(), generator.next()
    block = (high << 32 | low) ^ running_sum
    return struct.unpack("<I", hashlib.sha256(struct.pack("<Q", block)).digest()[-4:])[0]


def check_text_log(path):
    """The running sum starts anew each time the file is opened."""
    lines = path.read_bytes().split(b"\n")
    if lines.pop() != b"":
        raise ValueError("the last line is not complete")
    running_sum, openings = 0, 0
    for number, line in enumerate(lines, 1):
        match = LINE.fullmatch(line)
        if not match:
            raise ValueError(f"line {number} has another form: {line!r}")
        content = match[1] + match[3]
        code = int(match[2], 16)
        running_sum = running_sum + sum(content)
        if number == 1 or integrity_code(content, running_sum) != code:
            running_sum = sum(content)
            openings += 1
            if integrity_code(content, running_sum) != code:
                raise ValueError(f"line {number} has a wrong code: {line!r}")
    print(path.name, len(lines), openings, sep="\t")


def read_number(data, offset):
    value = shift = 0
    while True:
        byte = data[offset]
        offset += 1
        value |= (byte & 0x7F) << shift
        shift += 7
        if byte < 0x80:
            return value, offset


def read_text(data, offset):
    length, offset = read_number(data, offset)
    if offset + length > len(data):
        raise ValueError("a text ends beyond its file")
    return data[offset : offset + length].decode(), offset + length


def rebuild(format_text, arguments):
    arguments = iter(arguments)
    text = re.sub("%%|%s", lambda match: "%" if match[0] == "%%" else next(arguments), format_text)
    if next(arguments, None) is not None:
        raise ValueError("more arguments than places")
    return text


def read_structured_log(path, pointer_size):
    formats = path.with_name(path.name.replace("Ent_", "Fmt_")).with_suffix(".fmt").read_bytes()
    blob = path.with_name(path.name.replace("Ent_", "Blb_")).with_suffix(".blb").read_bytes()
    entry = struct.Struct("<" + ("Q" if pointer_size == 8 else "I") + "I3sBdII")
    for _, thread, tags, level, time, format_offset, offset in entry.iter_unpack(path.read_bytes()):
        count, offset = read_number(blob, offset)
        arguments = []
        for _ in range(count):
            argument, offset = read_text(blob, offset)
            arguments.append(argument)
        moment = datetime.datetime(1899, 12, 30) + datetime.timedelta(milliseconds=round(time * 86400000))
        text = rebuild(read_text(formats, format_offset)[0], arguments)
        print(path.name, thread, tags.hex(), level, moment.isoformat(" ", "milliseconds"), text, sep="\t")


def main():
    folder = pathlib.Path(sys.argv[1])
    pointer_size = int(sys.argv[2]) if len(sys.argv) > 2 else 8
    failed = False
    for path in sorted(folder.iterdir()):
        try:
            if path.suffix == ".log":
                check_text_log(path)
            elif path.suffix == ".ent":
                read_structured_log(path, pointer_size)
        except (ValueError, IndexError, StopIteration, RuntimeError, struct.error) as error:
            print(f"{path}: {error}", file=sys.stderr)
            failed = True
    sys.exit(failed)


if __name__ == "__main__":
    main()
