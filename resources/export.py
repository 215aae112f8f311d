# Whose files of a type are: the type and the creator.
player = b"KNPL"
played = b"MooV", b"WAVE", b"AIFF", b"mpg4", b"VfW ", b"Midi"
resource("fMap", -19103, b"".join(type + player for type in played))

# The formats that the export dialog offers: the movie files, and a line before the exporters.
resource("STR#", -19101, string_list("Movie that refers to this one", "Self-contained movie", "-"))
# ^0 is what is exported, ^1 the exporter. The second text is for whole movies, the third above the file's name.
resource("STR#", -19100, string_list("^0 to ^1", "Movie", "Save exported file as:"))
# Which settings it is exported with.
resource("STR#", -19098, string_list("Default settings", "Most recent settings", "-"))


def empty_menu(id, title):
    """A menu that gets its items when it is used."""
    resource("MENU", id, u16(id, 0, 0, 0, 0) + u32(0xFFFFFFFF) + pstring(title) + b"\0")


empty_menu(-19103, "Format")
empty_menu(-19099, "Settings")

# Below the list of files: format, settings, and the exporter's own dialog. Menus take the first two places.
resource("DITL", -19099, u16(4) +
         item("user", 0, 74, 20, 290, "") + item("user", 27, 74, 47, 290, "") +
         item("button", 0, 300, 20, 380, "Options\u2026") +
         item("text", 2, 0, 18, 70, "Export:") + item("text", 29, 0, 45, 70, "Use:"))
