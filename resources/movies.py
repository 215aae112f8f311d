# Texts about movies. The fifth is the title of the dialog that describes one.
resource("STR#", -19103, string_list("", "", "", "", "About This Movie"))
