# Missing software and updates. Replaced when they are shown: ^0 is the name of a package, ^3 an error's number.

# The language in which the server is asked. Whoever runs a server for updates adds these to Localized.rsrc, which is
# searched first:
#   'url ' -19100   its address: https, or http on this machine
#   'url ' -19098   the vendor's web site, and behind a blank the page for downloads
#   'pkey' -19100   the public key that packages are signed with (PKCS #1, 270 bytes)
#   'TEXT' -19100   21 characters that are digested before a package when it arrives
#   'TEXT' -19099   16 characters that are digested before a package when its signature is checked
resource("url ", -19099, b"en")

resource("STR#", -19096, string_list(
    "Kinemo needs software that is not installed here.",
    "Install",
    "Cancel",
    "Tell me when there is newer software",
    "Newer software is available:",
    "", "", "", "",
    "All is done.",
    "Getting \u201c^0\u201d\u2026",
    "The list of software could not be got from the server.",
    "The server did not send the list of software in time.",
    "The server no longer answers. \u201c^0\u201d is not complete.",
    "\u201c^0\u201d could not be got from the server (error ^3).",
    "\u201c^0\u201d could not be got completely (error ^3).",
    "Restart",
    "This software is ready for use after the computer has been restarted:",
    "The computer must be restarted after this software has been installed:",
    "The software was installed. Open the program again to use it.",
    "This computer's connections cannot be used, since a part of Kinemo is missing.",
    "This computer has no network.",
    "There is not enough room for the downloads.",
    "There is not enough room for the software.",
    "There is not enough room for the downloads and the software.",
    "You need the rights of an administrator to install software.",
    "\u201c^0\u201d needs software that is not installed here.",
    "It is available from the vendor of Kinemo.",
))

# The end of an installation.
resource("STR#", -19095, string_list(
    "The software was installed.",
    "The software was installed. Open the program again to use it.",
    "The software was installed. Restart the computer to use it.",
    "Some of the software was installed, and some was not.",
    "Some of the software was installed. Open the program again to use it.",
    "Some of the software was installed. Restart the computer to use it.",
    "Nothing was installed.",
    "The installation is not complete: only a part of the software was installed.",
    "The installation was stopped.",
    "There is nothing more to install.",
    "",
    "Nothing was installed (error ^3).",
    "Nothing was installed: the software on this computer is newer.",
))

resource("STR#", -19090, string_list(
    "Looking for newer software\u2026",
    "Your software is up to date.",
    "The server did not answer in time.",
    "The server could not be asked.",
    "The server did not answer the question. Please try again later.",
))


def picture(height, width, *opcodes):
    """A picture of shapes; each opcode is its number and its data."""
    frame = u16(0, 0, height, width)
    dots = u32(72 << 16, 72 << 16)
    data = u16(0x0011, 0x02FF, 0x0C00, -2, 0) + dots + frame + u32(0)
    for number, contents in opcodes:
        data += u16(number) + contents + bytes(len(contents) % 2)
    data += u16(0x00FF)
    return u16((10 + len(data)) & 0xFFFF) + frame + data


def colour(red, green, blue):
    return 0x0202, u16(red * 257, green * 257, blue * 257)


def polygon(*points):
    return 0x0106, u16(1) + u32(len(points)) + b"".join(u16(*point) for point in points)


# A film that comes down to the user.
resource("PICT", -19090, picture(
    48, 48,
    colour(38, 92, 158), (0x0103, u16(1, 2, 2, 46, 46, 12, 12)),
    colour(255, 255, 255), polygon((10, 19), (10, 29), (24, 29), (24, 36), (38, 24), (24, 12), (24, 19), (10, 19)),
))

picture_item = item("drawn", 14, 14, 64, 64)

# A movie needs what is not installed. Item 1 opens the web page.
dialog(-19082, 116, 420,
       item("button", 84, 304, 104, 408, "More\u2026"), item("button", 84, 206, 104, 292, "Cancel"),
       picture_item, item("text", 14, 78, 74, 408, ""))

# Lists of packages arrive.
dialog(-19087, 130, 420,
       item("button", 98, 322, 118, 408, "OK"), item("button", 98, 224, 118, 310, "Cancel"),
       picture_item, item("text", 14, 78, 64, 408, ""), item("drawn", 72, 78, 86, 408))

# What can be installed.
dialog(-19081, 290, 440,
       item("button", 258, 332, 278, 428, "Install"), item("button", 258, 234, 278, 320, "Cancel"),
       picture_item, item("check box", 228, 78, 246, 428, ""), item("drawn", 14, 78, 64, 428),
       item("user", 72, 78, 218, 428))

# Packages arrive.
dialog(-19086, 130, 420,
       item("button", 98, 322, 118, 408, "OK"), item("button", 98, 224, 118, 310, "Cancel"),
       picture_item, item("text", 14, 78, 64, 408, ""), item("drawn", 72, 78, 86, 408))

# A license agreement.
dialog(-19085, 340, 480,
       item("button", 308, 372, 328, 468, "Agree"), item("button", 308, 264, 328, 360, "Disagree"),
       picture_item, item("drawn", 14, 78, 292, 452), item("drawn", 14, 452, 292, 468))

# A package did not arrive.
dialog(-19084, 110, 400,
       item("button", 78, 302, 98, 388, "Try Again"), item("button", 78, 204, 98, 290, "Cancel"),
       item("text", 14, 14, 68, 388, ""))

# An error, and nothing to choose.
dialog(-19083, 110, 400,
       item("button", 78, 302, 98, 388, "OK"), item("drawn", 0, 0, 0, 0), item("text", 14, 14, 68, 388, ""))

# The end of an installation.
dialog(-19080, 116, 420,
       item("button", 84, 322, 104, 408, "OK"), picture_item, item("text", 14, 78, 74, 408, ""))

# The computer has to be restarted afterwards.
dialog(-19078, 116, 420,
       item("button", 84, 322, 104, 408, "Continue"), item("button", 84, 224, 104, 310, "Cancel"),
       picture_item,
       item("text", 14, 78, 74, 408, "The computer must be restarted after the installation. Save your work first."))

# There is no connection, and the user can make one.
dialog(-19079, 130, 420,
       item("button", 98, 322, 118, 408, "Connect"), item("button", 98, 224, 118, 310, "Cancel"),
       picture_item, item("check box", 72, 78, 90, 408, "Tell me when there is newer software"),
       item("text", 14, 78, 64, 408, "Kinemo wants to connect to the Internet to look for software."))

# An offer to bring everything up to date.
dialog(-19088, 116, 420,
       item("button", 84, 322, 104, 408, "Update"), item("button", 84, 224, 104, 310, "Cancel"),
       picture_item, item("text", 14, 78, 74, 408, "Do you want to look for newer software and install it?"))

# News from the vendor.
dialog(-19090, 180, 440,
       item("button", 148, 332, 168, 428, "OK"), item("button", 148, 224, 168, 320, "Cancel"),
       item("drawn", 14, 78, 114, 428), item("check box", 120, 78, 138, 428, "Tell me when there is newer software"),
       picture_item, item("drawn", 14, 412, 114, 428))
