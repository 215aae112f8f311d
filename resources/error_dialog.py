# The errors of a movie: OK, Cancel, icon, message, details, triangle with summary, list, and how far the window grows
# when the list opens. List and last item lie below the window, which has a title bar.
dialog(-19096, 98, 400,
       item("button", 66, 312, 86, 384, "OK"),
       item("button", 66, 228, 86, 300, "Cancel"),
       item("user", 14, 16, 46, 48),
       item("text", 14, 64, 30, 384, ""),
       item("user", 38, 64, 52, 384),
       item("user", 68, 16, 84, 220),
       item("user", 99, 16, 237, 384),
       item("user", 99, 0, 282, 8), window=5)

# How many errors there are when all are notes, cautions or stops, or of several kinds; and what stands for the name of
# a file that nobody knows.
resource("STR#", -19094, string_list("^0 notes", "^0 warnings", "^0 errors", "^0 errors and notes", "this movie"))
