# What the window says while a preview is made.
resource("STR ", -19105, pstring("Making a preview"))
