# What users read of errors: number, kind (1 note, 2 caution, 3 stop), message and details. "^FILE", "^APPNAME" and
# "^ERRORNUMBER" are replaced when they are shown. The last entry, 1, is for all errors that are not here.
texts = [
    (-43, 3, "The file \u201c^FILE\u201d was not found.", "It may have been moved or deleted."),
    (-54, 3, "You may not open the file \u201c^FILE\u201d.", "Ask its owner for the right to read it."),
    (-108, 3, "There is not enough memory for \u201c^FILE\u201d.", "Quit other programs and try again."),
    (-2048, 3, "\u201c^FILE\u201d is no movie that ^APPNAME can read.", "It may be damaged, or need further software."),
    (-2000, 2, "A part of the movie \u201c^FILE\u201d was not found.", "A file that belongs to the movie may be missing."),
    (-2003, 3, "Software that the movie \u201c^FILE\u201d needs is missing.", "No installed part reads such data."),
    (1, 3, "\u201c^FILE\u201d could not be opened.", "An error occurred (^ERRORNUMBER)."),
]
table = u32(len(texts))
for number, kind, message, details in texts:
    table += u32(number & 0xFFFFFFFF, kind) + pstring(message) + pstring(details) + pstring("")
    table += bytes(-len(table) % 4)
resource("kmer", -19096, table)
