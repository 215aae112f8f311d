# How text changes from one encoding into another, byte by byte. The numbers are those of the host's encodings.
import unicodedata

halden_roman, windows_latin_1, ascii = 0, 0x500, 0x600


def text_table(id, source, destination, translate):
    """`translate` gives the bytes for a byte, or nothing for one that stays."""
    direct, entries = bytearray(256), []
    for byte in range(1, 256):
        becomes = translate(byte) or bytes([byte])
        if len(becomes) == 1:
            direct[byte] = becomes[0]
        else:
            entries.append(u8(2 + len(becomes), byte) + becomes)
    resource("kmet", id, u32(source, destination, 0, len(entries), len(direct)) + direct + b"".join(entries))


def windows_character(byte):
    return bytes([byte]).decode("cp1252", "replace")


def plain(character):
    """A character with characters of ASCII: its letter without the marks, or what is typed for it."""
    typed = {"\u00df": "ss", "\u00e6": "ae", "\u00c6": "AE", "\u0153": "oe", "\u0152": "OE", "\u00f8": "o", "\u00d8": "O",
             "\u00ab": "<<", "\u00bb": ">>", "\u2039": "<", "\u203a": ">", "\u2018": "'", "\u2019": "'", "\u201a": ",",
             "\u201c": '"', "\u201d": '"', "\u201e": '"', "\u2013": "-", "\u2014": "--", "\u2022": "*", "\u20ac": "EUR",
             "\u00a9": "(c)", "\u00ae": "(R)", "\u00d7": "x", "\u00a0": " ", "\u2026": "..."}
    letters = typed.get(character) or unicodedata.normalize("NFKD", character)
    return letters.encode("ascii", "ignore") or b"?"


def exchanged(byte):
    """Halden Roman and the encoding of Windows differ in two characters, which have each other's places."""
    return roman(windows_character(byte)) if windows_character(byte) != "\ufffd" else None


text_table(-19100, windows_latin_1, halden_roman, exchanged)
text_table(-19101, halden_roman, windows_latin_1, exchanged)
text_table(-19102, windows_latin_1, ascii, lambda byte: plain(windows_character(byte)) if byte > 127 else None)
text_table(-19103, halden_roman, ascii,
           lambda byte: plain(windows_character(exchanged(byte)[0] if exchanged(byte) else byte)) if byte > 127 else None)
