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
