"""Makes a resource file: resource_file.py OUTPUT SOURCE...

Each source is a Python file that calls resource(type, id, bytes), with the functions below for the usual parts.
The format is described in host/resources/format.md. Sources that are not Python files are for bytes_of().
"""
import pathlib
import struct
import sys

resources = {}  # (type, id): (attributes, name, data)
source_folder = pathlib.Path()


def resource(type, id, data, name="", attributes=0):
    if (type, id) in resources:
        sys.exit(f"resource {type!r} {id} is there twice")
    resources[type, id] = attributes, roman(name), bytes(data)


def roman(text):
    """Text in Halden Roman: Windows Latin 1 with the bytes 0x85 and 0xC9 exchanged."""
    gaps = {chr(code): bytes([code]) for code in (0x81, 0x8D, 0x8F, 0x90, 0x9D)}
    encoded = b"".join(gaps.get(character) or character.encode("cp1252") for character in text)
    return encoded.translate(bytes.maketrans(b"\x85\xC9", b"\xC9\x85"))


def numbers(width):
    """A function that lays out numbers of this many bytes, negative ones too."""
    def lay_out(*values):
        return b"".join((value + (1 << 8 * width) if value < 0 else value).to_bytes(width, "big") for value in values)
    return lay_out


u8, u16, u32, u64 = numbers(1), numbers(2), numbers(4), numbers(8)


def code(*codes):
    """Four-character codes."""
    if any(len(each) != 4 for each in codes):
        sys.exit(f"not four characters: {codes}")
    return b"".join(roman(each) for each in codes)


def pstring(text):
    """Text behind its length byte."""
    return u8(len(roman(text))) + roman(text)


def cstring(text):
    """Text with a zero behind it."""
    return roman(text) + b"\0"


def string_list(*texts):
    """The contents of a 'STR#' resource."""
    return u16(len(texts)) + b"".join(pstring(text) for text in texts)


def atom(type, *parts):
    """A size, a type, and the parts behind them."""
    data = b"".join(parts)
    return u32(8 + len(data)) + code(type) + data


def item(kind, top, left, bottom, right, text=""):
    """A button, a check box, a text or a place of a dialog, which the program draws ("user"; "drawn" answers no clicks,
    and neither does a text)."""
    kinds = {"button": 4, "check box": 5, "text": 0x88, "edit": 16, "user": 0, "drawn": 0x80}
    data = pstring(text)
    return u32(0) + u16(top, left, bottom, right) + u8(kinds[kind]) + data + b"\0" * (1 - len(data) % 2)


def dialog(id, height, width, *items, kind="DLOG", is_shown=False, window=1, title=""):
    """A modal dialog or, of kind "ALRT", an alert, with its items. It comes up on the screen of the window in front."""
    alert_place = u16(0x700A)
    resource("DITL", id, u16(len(items) - 1) + b"".join(items))
    if kind == "ALRT":
        resource("ALRT", id, u16(0, 0, height, width, id, 0x5555) + alert_place)
    else:
        visible, plain = u8(is_shown, 0), u8(0, 0)
        resource("DLOG", id, u16(0, 0, height, width) + u16(window) + visible + plain + u32(0) + u16(id) + pstring(title)
                 + b"\0" * ((len(title) + 1) % 2) + alert_place)


def bytes_of(file):
    """The contents of a file beside the source."""
    return (source_folder / file).read_bytes()


def file_bytes():
    header = struct.pack(">4sIIIII", b"hrsf", 1, 1, 0, 0, len(resources))
    offset = len(header) + 24 * len(resources)
    table, contents = b"", b""
    for (type, id), (attributes, name, data) in resources.items():
        table += code(type) + struct.pack(">hHIIII", id, attributes, offset, len(name), offset + len(name), len(data))
        contents += name + data
        offset += len(name) + len(data)
    return header + table + contents


output, *sources = map(pathlib.Path, sys.argv[1:])
for source in sources:
    if source.suffix == ".py":
        source_folder = source.parent
        exec(compile(source.read_text(encoding="utf-8"), source, "exec"), dict(globals()))
output.write_bytes(file_bytes())
