// Hidden files that are written beside those whose place they are to take. Whoever makes one has a lock on it
// until it is there or gone; one without a lock was left by a program that was killed.
#pragma once

#include <array>
#include <cstddef>
#include <string>

#include "host/files/descriptor.h"

// The part of their names that nobody else makes.
inline constexpr std::size_t markSize = 32;
std::array<char, markSize> uniqueMark();
// Where it begins in a name; npos for others. Behind it there is nothing, or the extension.
std::size_t placeOfMark(const std::string& name);
bool isTemporary(const std::string& path);

// False when somebody who took it for an abandoned one has removed it.
bool lockTemporary(const Descriptor& file, const std::string& path);

// The same for as long as there is a file of this name. To be called whenever one got it or lost it.
bool holdTemporary(const std::string& path);

// Removes those that were left in a folder. Where the volume has no locks they stay, and so do those of other
// users. Where many files lie it looks only now and then.
void removeAbandoned(const std::string& folder);
