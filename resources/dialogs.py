# ^0 is the name of the file.

# The search for a file that a movie needs. Item 1 ends it.
dialog(-19100, 90, 360,
       item("button", 58, 280, 78, 348, "Stop"),
       item("text", 12, 12, 46, 348, "Searching for the movie data in the file \u201c^0\u201d."))

# The file was not found. Item 1 gives up, item 2 lets the user look for it.
dialog(-19103, 104, 380,
       item("button", 72, 300, 92, 368, "Cancel"),
       item("button", 72, 212, 92, 288, "Search\u2026"),
       item("text", 12, 12, 62, 368, "The file \u201c^0\u201d could not be found. Without it, the movie cannot play "
            "properly."), is_shown=True)

# Somebody waits for an extension file that is not there.
dialog(-19067, 90, 360,
       item("button", 58, 280, 78, 348, "OK"),
       item("text", 12, 12, 46, 348, "The file \u201c^0\u201d is needed and was not found."), kind="ALRT")

# Behind the titles of items. String 1 is not used.
resource("STR#", -18911, string_list("", ":"))

# The slider's values from the least to the greatest are strings 3 to 7.
resource("STR#", -19069, string_list("", "", "Least", "Low", "Medium", "High", "Most"))

# The list of effects: no effect, the window that saves settings, the title of a dialog for one effect, and what is said
# when none is chosen. Then pairs of a class and its name.
resource("STR#", -19099, string_list(
    "None", "Save the settings of this effect as:", "Settings of \u201c^0\u201d", "Choose an effect first.",
    "fltr", "Filters", "tran", "Transitions", "misc", "Other effects"))
