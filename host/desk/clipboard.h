// The text on the machine's clipboard, in UTF-8. False when no display answers.
#pragma once

#include <string>

bool setClipboardText(const std::string& text);
bool getClipboardText(std::string* text);
