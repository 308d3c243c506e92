"""Refuses includes that leave a room for one that isn't below it, or for content/.

They compile, and as long as only inline code is used they link, too. The list comes from room() in
cmake/Rooms.cmake, one room a line, followed by those that it needs.
"""

import pathlib
import re
import sys

INCLUDE = re.compile(r'^\s*#\s*include\s*"([^"]+)"')
below = {}  # each room, itself and all rooms under it
for line in pathlib.Path(sys.argv[1]).read_text().splitlines():
    room, *needs = line.split()
    below[room] = {room}.union(*(below[need] for need in needs))


def room_of(path):
    """The room of src/ROOM/… or content/ROOM/…; none for what lies beside the rooms."""
    folders = [str(folder) for folder in pathlib.Path(*path.parts[1:]).parents]
    return next((folder for folder in folders if folder in below), None)


def faults(path):
    room = room_of(path)
    for number, line in enumerate(path.read_text(encoding="utf-8").splitlines(), 1):
        include = INCLUDE.match(line)
        if not include or not room:
            continue
        in_content = include[1].startswith("content/")
        target = room_of(pathlib.Path("" if in_content else "src", include[1]))
        if in_content and path.parts[0] == "src":
            yield f"{path}:{number}: no room includes content/"
        elif target and target not in below[room]:
            yield f"{path}:{number}: {target} isn't below {room}"


found = 0
for folder in ("src", "content"):
    for path in sorted(pathlib.Path(folder).rglob("*")):
        if path.suffix in {".h", ".cpp"}:
            for fault in faults(path):
                print(fault)
                found += 1
sys.exit(found > 0)
