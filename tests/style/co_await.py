"""Refuses sources in which co_await stands anywhere but at the start of a statement or right after "=".

GCC 12 builds wrong code, without a warning, for much of what else is possible.
"""

import pathlib
import re
import sys

SKIPPED = re.compile(
    r"""//[^\n]*|/\*.*?\*/|R"(\w*)\(.*?\)\1"|"(?:\\.|[^"\\\n])*"|(?<!\w)'(?:\\.|[^'\\\n])+'""", re.S
)
TOKEN = re.compile(r"[A-Za-z_]\w*|->|[=!<>+\-*/%&|^]=|\S")
# What may stand before the "{" of a block. Anything else begins a braced value.
BEFORE_BLOCK = {")", "]", ";", "{", "}", ":", "else", "do", "try", "mutable", "noexcept", "const", "override", None}


def faults(text):
    """The lines with a misplaced co_await."""
    # Same length, so that lines keep their numbers. A quotation stays a value: "0".
    blank = lambda m: re.sub(r"[^\n]", " ", m[0][:-1]) + ("0" if m[0][0] not in "/" else " ")
    text = SKIPPED.sub(blank, text)
    before, last, opened, asked = None, None, [], False  # asked: "?" in this statement
    for match in TOKEN.finditer(text):
        token = match[0]
        if token == "co_await":
            in_block = not opened or opened[-1] == "block"
            starts = last in {";", "}", "{", ")", "else", "do", None} or (last == ":" and not asked)
            if not in_block or not (starts or last == "="):
                yield text.count("\n", 0, match.start()) + 1
        elif token in "([":
            opened.append(token)
        elif token == "{":
            # "-> Task {" is a block, too.
            opened.append("block" if last in BEFORE_BLOCK or before == "->" else "value")
        elif token in ")]}" and opened:
            opened.pop()
        asked = token == "?" or (asked and token not in {";", "{", "}"})
        before, last = last, token


def check_examples():
    right = """Task F() { co_await A(); bool b = co_await B(); if (b) co_await C({1}); else co_await D();
        auto f = [](int i) -> Task { co_await E(); }; G([] { co_await H(); }); /* (co_await) */
        switch (i) { case 1: co_await I("(co_await"); } }"""
    wrong = ["if (co_await A())", "return co_await A();", "F(co_await A());", "x = 1 + co_await A();",
             "X{co_await A()};", "x == co_await A();", "for (;; co_await A())", "b ? 1 : co_await A();",
             "!co_await A();"]
    assert not list(faults(right)), list(faults(right))
    for line in wrong:
        assert list(faults("Task F() { " + line + " }")) == [1], line


check_examples()
found = 0
for folder in sys.argv[1:]:
    for path in sorted(pathlib.Path(folder).rglob("*")):
        if path.suffix in {".h", ".cpp"}:
            for line in faults(path.read_text(encoding="utf-8")):
                print(f"{path}:{line}: co_await stands alone: name its result first")
                found += 1
sys.exit(found > 0)
