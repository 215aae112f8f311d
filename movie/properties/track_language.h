// The language of a track's media, as a tag such as "de-AT" or as a locale.
#pragma once

#include "kinemo/types.h"

// The caller owns what is read; NULL for a media without a language. The size of a value that is set does not
// count: it is always a reference, and NULL removes the language.
OSErr getLanguageTag(Track track, OSType property, void* value);
OSErr setLanguageTag(Track track, OSType property, std::uint32_t size, const void* value);
OSErr getLocale(Track track, OSType property, void* value);
OSErr setLocale(Track track, OSType property, std::uint32_t size, const void* value);
