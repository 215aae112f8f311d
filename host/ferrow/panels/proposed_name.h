// The name that a panel for saving proposes. Its field shows only Halden Roman; what the user leaves of the
// name keeps the characters that the field cannot show.
#pragma once

#include <string>

#include "host/mirel/object.h"

std::u16string unitsOf(MRStringRef text);

class ProposedName {
 public:
  ProposedName() = default;
  // With the text that the field made of it.
  ProposedName(MRStringRef name, std::string shown) : name_(unitsOf(name)), shown_(std::move(shown)) {}

  // The name that is meant when the field holds this text. Throws when memory is short.
  std::u16string meantBy(const std::string& text) const;

 private:
  std::u16string name_;
  std::string shown_;
};
