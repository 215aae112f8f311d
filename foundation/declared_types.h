// The lists in which importers declare what they read: atom containers with a MIME type in each atom of type
// 'mime', and file name extensions, with commas between them, in each of type 'ext '.
#pragma once

#include <string_view>

#include "kinemo/atoms.h"

enum class MIMEParameters { count, mayFollow };

// 'mime' or 'ext ' for the first of the two that fits, without regard to case; 0 for neither. An empty text
// fits nothing.
OSType findDeclared(KMAtomContainer declared, std::string_view mimeType, std::string_view extension,
                    MIMEParameters parameters);
