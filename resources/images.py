# What images are described with: their size, their size on display, their colours, and the names of those for 1, 2,
# 4, 8, 16, 24 and 32 bits a pixel and for all others.
resource("STR#", -19112, string_list(
    ", ^0 x ^1", " (^0 x ^1)", ", ^0",
    "Black and White", "4 Colors", "16 Colors", "256 Colors", "Thousands", "Millions", "Millions+", "Unknown"))

# What a picture shows in place of an image that cannot be decompressed, in up to three lines. The last two are its font
# and the size of its text.
resource("STR#", -19132, string_list(
    "To see this image,\ra decompressor for\r\u201c^0\u201d is needed.", "", "", "Legend", "12"))
