# What the library as a whole reads.

# Version 5.0, final; region 0; the version as a short and a long text.
resource("vers", 1, u8(0x05, 0x00, 0x80, 0x00) + u16(0) + pstring("5.0") + pstring("Kinemo 5.0"))

# The name of the preferences file.
resource("STR ", -19102, pstring("Kinemo Preferences"))
