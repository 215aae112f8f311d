# The dialog about Flash content: a warning sign, and two texts. ^0 is the name of the movie.


def sign(size=32):
    """A yellow triangle with an exclamation mark on white, as an uncompressed TIFF picture."""
    yellow, dark, white = b"\xFF\xCC\x00", b"\x33\x33\x33", b"\xFF\xFF\xFF"

    def pixel(x, y):
        from_middle = abs(2 * x + 1 - size) // 2
        if from_middle > y // 2:
            return white
        is_mark = from_middle < 2 and (10 <= y < 22 or 24 <= y < 28)
        return dark if is_mark else yellow

    pixels = b"".join(pixel(x, y) for y in range(size) for x in range(size))
    short, long = 3, 4
    entries = [(256, short, size), (257, short, size), (258, short, 8), (259, short, 1), (262, short, 2),
               (273, long, 0), (277, short, 3), (278, short, size), (279, long, len(pixels))]
    start = 8 + 2 + 12 * len(entries) + 4
    bits = start + len(pixels)  # three times 8 do not fit into the entry
    directory = u16(len(entries))
    for tag, type, value in entries:
        count = 3 if tag == 258 else 1
        value = {258: bits, 273: start}.get(tag, value)
        directory += u16(tag, type) + u32(count) + (u32(value) if type == long or count > 1 else u16(value, 0))
    return b"MM" + u16(42) + u32(8) + directory + u32(0) + pixels + u16(8, 8, 8)


resource("TIFF", -19073, sign())
resource("STR#", -19073, string_list(
    "The movie \u201c^0\u201d has Flash content that may reach the network.",
    "Such content can send information about this computer. Allow it only for movies that you trust."))
