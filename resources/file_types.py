# The types and creators that files with an extension have, as a table that ends with 0.
creator = b"KNPL"
known = {
    b"MOV ": b"MooV", b"KM  ": b"MooV", b"MP4 ": b"mpg4", b"AVI ": b"VfW ", b"WAV ": b"WAVE",
    b"AIFF": b"AIFF", b"AIF ": b"AIFF", b"MID ": b"Midi", b"JPG ": b"JPEG", b"JPEG": b"JPEG",
    b"PNG ": b"PNGf", b"GIF ": b"GIFf", b"BMP ": b"BMPf", b"TIFF": b"TIFF", b"TIF ": b"TIFF",
    b"PICT": b"PICT", b"PCT ": b"PICT", b"TXT ": b"TEXT", b"XML ": b"TEXT",
}
resource("fttl", -19071, b"".join(key + value + creator for key, value in known.items()) + bytes(12))
