// What lies on the clipboard, and the two places where other programs find it: the machine's clipboard, which
// carries only text, and a file for the programs that know flavours.
#pragma once

#include <string>
#include <vector>

#include "host/types.h"

struct ScrapFlavor {
  OSType type;
  std::string bytes;
  bool isForThisProgram = false;  // others could not use it
};

struct ScrapContents {
  std::vector<ScrapFlavor> flavors;
  std::string text;         // what the machine's clipboard has for them
  std::uint64_t stamp = 0;  // no other contents in the file have it; 0: they come from elsewhere

  const ScrapFlavor* find(OSType type) const;
};

// The text among the flavours as the machine has it, in UTF-8 and with its line ends; empty without any.
std::string machineTextOf(const ScrapContents& contents);
// What a text from the machine gives.
ScrapContents contentsOfMachineText(const std::string& text);

// The file lies in the user's folder for running programs. Without that folder nothing is shared.
std::uint64_t stampOfScrapFile();  // 0: there is none
bool readScrapFile(ScrapContents* contents);
// The contents get a new stamp. When they can't be written there is no file afterwards.
void writeScrapFile(ScrapContents* contents);
