# What users read about sound formats. The numbers are the places in the list; ^0 is a value, and in the summary
# ^s is the sample size, ^f the format, ^l the channels and ^r the rate.
texts = {
    1: "Format: ^0", 2: "little-endian", 3: "big-endian", 4: "integer", 5: "unsigned integer",
    6: "floating point", 8: "Sample size: ^0", 9: "^0 kHz", 10: "Channels: ^0", 11: "Sample rate: ^0",
    13: "^0-bit", 14: "mono", 15: "stereo", 16: "channels", 21: "Input:", 22: "Output:", 26: "Bit rate: ^0",
    27: "^s ^f, ^l, ^r", 30: "^0 kbit/s", 31: "^0 bit/s", 32: "^0 (reconstructed)",
    43: "Estimated bit rate: ^0",
}
resource("STR#", -19093, string_list(*(texts.get(number, "") for number in range(1, 44))))
