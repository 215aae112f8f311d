# The parameter dialog, in three kinds of windows. Items: OK, Cancel, the effect's panel, preview, list, the text that
# stands for the list in keyboard focus, menu of panels, Open, Save, and the bars below and beside the list.
for id, window in ((-19095, 1), (-19097, 5), (-19076, 1046)):
    dialog(id, 356, 574,
           item("button", 324, 490, 344, 562, "OK"),
           item("button", 324, 406, 344, 478, "Cancel"),
           item("user", 14, 216, 312, 562),
           item("user", 206, 39, 300, 169),
           item("user", 14, 14, 160, 194),
           item("edit", -60, 14, -44, 60, ""),
           item("user", 2, 221, 12, 280),
           item("button", 324, 14, 344, 86, "Open\u2026"),
           item("button", 324, 98, 344, 170, "Save\u2026"),
           item("user", 168, 14, 176, 194),
           item("user", 14, 200, 312, 208), window=window, title="Effects")


# What stands for a picture without an effect: a disc before a plain ground.
def colored(red, green, blue, shape, top, left, bottom, right):
    paint = 1
    return u16(0x0202, red, green, blue, shape, paint, top, left, bottom, right)


resource("PICT", -18911, u16(0, 0, 0, 60, 80, 0x0011, 0x02FF, 0x0C00, 0xFFFE, 0) + u32(0x480000, 0x480000)
         + u16(0, 0, 60, 80) + u32(0) + colored(0xD000, 0xD800, 0xE000, 0x0102, 0, 0, 60, 80)
         + colored(0x9000, 0xA000, 0xB000, 0x0104, 15, 25, 45, 55) + u16(0x00FF))


# A hand over the grip of a bar, and the same while it is dragged: arrows to all sides.
def cursor(id, rows):
    bits = b"".join(u16(int(row.ljust(16, ".").replace("#", "1").replace(".", "0"), 2)) for row in rows)
    resource("CURS", id, bits.ljust(32, b"\0") * 2 + u16(7, 7))


cursor(-19097, ["", ".......#", "......###", ".......#", "", "...#...#...#", "..##..###..##", "...#...#...#", "", ".......#",
                "......###", ".......#"])
cursor(-19096, ["", ".......#", "......###", ".......#", ".......#", "...#...#...#", "..###########", "...#...#...#",
                ".......#", ".......#", "......###", ".......#"])
