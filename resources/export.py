# Whose files of a type are: the type and the creator.
player = b"KMPL"
played = b"MooV", b"WAVE", b"AIFF", b"mpg4", b"VfW ", b"Midi"
resource("fMap", -19103, b"".join(type + player for type in played))
