# Texts of the streaming client, each in an atom of a container: language tags by region, and errors by number.
def container(type, texts):
    atoms = b"".join(u32(21 + len(text)) + code(type) + u32(id, 0, 0) + text.encode() + b"\0"
                     for id, text in texts.items())
    return bytes(12) + u32(20 + len(atoms)) + code("sean") + u32(1) + u16(0, len(texts)) + u32(0) + atoms


resource("RLTM", -18235, container("RLTM", {
    0: "en-us", 1: "fr-fr", 2: "en-gb", 3: "de-de", 4: "it-it", 5: "nl-nl", 7: "sv-se", 8: "es-es", 9: "da-dk",
    10: "pt-pt", 14: "ja-jp",
}))
resource("ERRC", -18235, container("ERRC", {
    -108: "There is not enough memory.",
    -2003: "Something that is needed to play this is missing.",
    -5402: "The server sent something that cannot be understood.",
    -5405: "This cannot be played over the network.",
}))

# Who a program is to servers: between numbers; development, alpha, beta; the usual name; what follows it, the
# version and the fields; what follows the name of a field, and a field; the names of the fields for the library,
# the system and the part that the program plays; that part; what stands before the version of the system.
resource("STR#", -18213, string_list(
    ".", "d", "a", "b", "Kinemo", "/", " (", ")", "=", "; ", "library", "system", "role", "client", "HaldenOS "))
# Units: percent, frames and bits a second, and more bits.
resource("STR#", -18226, string_list("%", "frames/s", "bits/s", "kbit/s", "Mbit/s"))

# What a status handler says. The first three are for an error, ^0 is its number and ^1 its text; the fourth
# begins the text of a status that has none. The others are for statuses, see texts.cpp in streaming/status.
resource("STR#", -18225, string_list(
    "Error ^0", "Error ^0: ^1", "^0", "Status ",
    "Opening...", "Looking for the server...", "Asking the server...", "Reading the description...",
    "Preparing...", "Waiting for an answer...", "Requesting data...", "Switching transports...", "Waiting for data...",
    "Buffering...", "Playing", "Stopped", "Live", "Resolving the address...", "Connecting...", "Logging in...",
    "Paused", "Buffering: ^0 s left", "The server has a message", "Reconnecting...", "Loading: ^0%", "Loading..."))
# The width and the height that suit a status handler, with its movie and without.
resource("stmd", -18235, u32(240 << 16, 180 << 16))
resource("stmd", -18234, u32(240 << 16, 36 << 16))


# The movie that repeats while a presentation connects: eight spots in a circle, of which one after the other is
# dark. Its format is 'smc ' in greys, where 0 is white; see formats.md of the image codecs.
def wait_movie():
    width, height, frames, duration = 160, 120, 8, 300
    # In cells of four pixels, two by two of them each.
    spots = [(19, 9), (23, 10), (24, 14), (23, 18), (19, 19), (15, 18), (14, 14), (15, 10)]

    def frame(number):
        cells = [[0] * (width // 4) for _ in range(height // 4)]
        for i, (left, top) in enumerate(spots):
            grey = 200 - 20 * ((number - i) % frames)
            for row in (top, top + 1):
                cells[row][left:left + 2] = [grey, grey]
        strips = b""
        for row in cells:
            strip = b""
            while row:
                count = 1
                while count < min(len(row), 64) and row[count] == row[0]:
                    count += 1
                strip += u8(127 + count, row[0])
                row = row[count:]
            strips += u32(len(strip)) + strip
        return code("kSMC") + u16(1, 8, width, height) + u32(0) + strips

    def full(type, *parts, flags=0):
        return atom(type, u32(flags), *parts)

    samples = [frame(i) for i in range(frames)]
    whole, unit = frames * duration, 1 << 16
    matrix = u32(unit, 0, 0, 0, unit, 0, 0, 0, 1 << 30)
    image = (u32(86) + code("smc ") + bytes(6) + u16(1, 1, 0) + code("vlmr") + u32(0, 0x400) + u16(width, height)
             + u32(72 << 16, 72 << 16, 0) + u16(1) + pstring("Graphics").ljust(32, b"\0") + u16(40, -1))
    table = atom("stbl",
                 full("stsd", u32(1), image),
                 full("stts", u32(1, frames, duration)),
                 full("stsc", u32(1, 1, frames, 1)),
                 full("stsz", u32(0, frames), *(u32(len(each)) for each in samples)),
                 full("stco", u32(1, 8)))
    media = atom("mdia",
                 full("mdhd", u32(0, 0, 600, whole) + u16(0, 0)),
                 full("hdlr", code("mhlr", "vide", "vlmr") + u32(0, 0) + pstring("")),
                 atom("minf",
                      full("vmhd", u16(64, 0x8000, 0x8000, 0x8000), flags=1),
                      full("hdlr", code("dhlr", "hndl", "vlmr") + u32(0, 0) + pstring("")),
                      atom("dinf", full("dref", u32(1), full("hndl", flags=1))),
                      table))
    track = atom("trak",
                 full("tkhd", u32(0, 0, 1, 0, whole, 0, 0) + u16(0, 0, 0, 0) + matrix + u32(width << 16, height << 16),
                      flags=15),
                 atom("edts", full("elst", u32(1, whole, 0, unit))),
                 media)
    movie = atom("moov",
                 full("mvhd", u32(0, 0, 600, whole, unit) + u16(256) + bytes(10) + matrix + u32(0, 0, 0, 0, 0, 0, 2)),
                 track)
    return atom("mdat", *samples) + movie


resource("MooV", -18235, wait_movie())
