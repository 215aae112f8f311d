// How the plain values of a property list are written as text, and read.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "host/mirel/object.h"

constexpr int deepestPropertyList = 512;

// Readers: NULL for a text that is no such value. Blanks around it do not count.
MRTypeRef readWholeNumber(MRAllocatorRef allocator, const std::string& text);
MRTypeRef readRealNumber(MRAllocatorRef allocator, const std::string& text);
MRTypeRef readDate(MRAllocatorRef allocator, const std::string& text);
std::optional<std::string> readBase64(std::string_view text);

// Whether a moment can be written: it lies in the years 1 to 9999.
bool isWritableTime(double time);
std::string writtenDate(double time);
std::string writtenNumber(MRNumberRef number);
std::string writtenBase64(const std::uint8_t* bytes, std::size_t length);
