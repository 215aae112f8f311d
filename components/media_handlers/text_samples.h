// What the samples of text media and their descriptions say.
#pragma once

#include <string>

#include "host/mirel/string.h"
#include "kinemo/text_descriptions.h"
#include "render.h"

// How a text looks, also when another program's description of subtitles tells it. False for neither.
bool readTextLook(Handle description, TextDescription* look);

std::u16string lettersOf(MRStringRef text);
