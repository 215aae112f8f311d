# What users read of errors: numbers, kind (1 note, 2 caution, 3 stop), message and details. "^FILE", "^APPNAME" and
# "^ERRORNUMBER" are replaced when they are shown. The last entry, 1, is for all errors that are not here.
again = "Quit ^APPNAME and try again. If it happens again, tell its makers (^ERRORNUMBER)."
texts = [
    # Files
    ([-34], 3, "There is no room left for \u201c^FILE\u201d.", "Delete files that you no longer need, or choose another disk."),
    ([-120], 3, "The folder of \u201c^FILE\u201d was not found.", "It may have been moved or deleted, or its disk is not connected."),
    ([-36], 3, "\u201c^FILE\u201d could not be read or written.", "The disk may be damaged or no longer connected."),
    ([-37, -1410], 3, "\u201c^FILE\u201d is no name that a file can have.", "Choose another one."),
    ([-39], 3, "\u201c^FILE\u201d ends too early.", "It may be damaged, or was not copied to its end."),
    ([-42], 3, "Too many files are open for \u201c^FILE\u201d.", "Close some, or let ^APPNAME have more at once."),
    ([-43], 3, "The file \u201c^FILE\u201d was not found.", "It may have been moved or deleted, or another one has taken its place."),
    ([-48], 3, "There is a file \u201c^FILE\u201d already.", "Choose another name."),
    ([-54], 3, "You may not open or change the file \u201c^FILE\u201d.", "It may be in use by another movie that is open, or lie on a disk that cannot be written. If not, ask its owner for the right to do that."),
    ([-108, -109], 3, "There is not enough memory for \u201c^FILE\u201d.", "Quit other programs and try again."),
    ([-128, -2019, -8967], 1, "The work on \u201c^FILE\u201d was stopped.", "Nothing was changed."),
    ([-192], 3, "\u201c^FILE\u201d has no movie that can be changed or deleted.", "Save the movie under another name."),
    ([-193], 3, "Files that belong to ^APPNAME are missing.", "Install it again."),
    # Movies and their data
    ([-2000, -2035], 2, "A part of the movie \u201c^FILE\u201d was not found.", "A file that belongs to the movie may be missing."),
    ([-2002, -2001, -8969, -2166, -9406], 3, "\u201c^FILE\u201d is damaged.", "Try another copy of it."),
    ([-2003, -2004, -1856, -3000, -5403], 3, "Software that \u201c^FILE\u201d needs is missing.", "No installed part reads such data."),
    ([-8961, -8973], 2, "Software that \u201c^FILE\u201d needs is missing.", "No installed codec reads its pictures or its sound."),
    ([-32766], 3, "Installed software cannot do what \u201c^FILE\u201d needs.", "Look for a newer version of the software that reads or writes such data."),
    ([-2048], 3, "\u201c^FILE\u201d is no movie that ^APPNAME can read.", "It may be damaged, or need further software."),
    ([-2149], 2, "\u201c^FILE\u201d has not arrived yet.", "Wait a little and try again."),
    ([-2129, -2131], 3, "\u201c^FILE\u201d could not be fetched.", "The server does not answer, or the network is not connected."),
    ([-9472], 3, "The movie \u201c^FILE\u201d may not use this data.", "It comes from a place that the movie has no right to read."),
    ([-2125], 3, "\u201c^FILE\u201d would be larger than its format allows.", "Choose a shorter part of the movie, or another format."),
    ([-2014, -2015, -2037], 2, "\u201c^FILE\u201d has nothing at this time.", "Choose a time within the movie."),
    ([-2018], 2, "These parts of \u201c^FILE\u201d do not go together.", "Pictures only follow pictures, and sound only sound."),
    ([-2028, -2029, -2030, -2033, -2046], 2, "\u201c^FILE\u201d has no such track.", "Silent movies have none for sound. Another one may have been deleted."),
    ([-2023, -2024, -2025], 2, "This change to \u201c^FILE\u201d cannot be undone any more.", "The movie has become another one since."),
    ([-2062], 1, "The text was not found in \u201c^FILE\u201d.", "Check how it is written."),
    ([-2026, -2177, -2179], 1, "\u201c^FILE\u201d does not say this about itself.", "There is no such entry."),
    ([-2173, -2174, -2178], 2, "What \u201c^FILE\u201d says about itself is damaged.", "It plays all the same."),
    ([-2201], 1, "These settings cannot be kept.", "The format has none."),
    ([-8960, -8962, -8972], 3, "The installed software cannot do this with \u201c^FILE\u201d.", "Choose another format."),
    ([-8979], 3, "\u201c^FILE\u201d was not installed.", "Its signature is missing or wrong."),
    ([-8990], 3, "\u201c^FILE\u201d was not installed.", "What is installed is newer."),
    ([-5401, -5402, -5405], 3, "\u201c^FILE\u201d cannot be played from the network.", "It is of a kind that is not supported."),
    ([-2098], 3, "\u201c^FILE\u201d cannot be opened in the background.", "The software for it does not allow that."),
    # What only a program can do wrong
    ([-50, -117, -123, -210, -2006, -2005, -2008, -2009, -2010, -2012, -2020, -2021, -2039, -2041, -2050, -2053,
      -2102, -2103, -2104, -2105, -2106, -2107, -2108, -2109, -2184, -2186, -2187, -2189, -2191, -2192, -2194,
      -2195, -2200, -2209, -9458, -9461, -9464], 3, "^APPNAME has made a mistake with \u201c^FILE\u201d.", again),
    ([1], 3, "\u201c^FILE\u201d could not be opened.", "An error occurred (^ERRORNUMBER)."),
]
entries = [(number, *text) for numbers, *text in texts for number in numbers]
table = u32(len(entries))
for number, kind, message, details in entries:
    table += u32(number & 0xFFFFFFFF, kind) + pstring(message) + pstring(details) + pstring("")
    table += bytes(-len(table) % 4)
resource("kmer", -19096, table)
