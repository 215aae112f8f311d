// Texts that look otherwise than others of their track.
#pragma once

#include <optional>
#include <string>

#include "kinemo/types.h"

// Many programs read no text of a track whose texts have several descriptions. Answers what a sample needs behind it
// to look with a common description as it does with its own; nothing where only its own one can say it.
std::optional<std::string> lookWithin(SampleDescriptionHandle common, SampleDescriptionHandle own,
                                      const std::string& sample);
