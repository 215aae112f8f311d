// The language of a track's media, as a tag such as "de-AT" or as a locale.
#pragma once

#include "dataobjects/property_table.h"
#include "kinemo/types.h"

// The caller owns what is read; NULL for a media without a language. The size of a value that is set does not
// count: it is always a reference, and NULL removes the language.
[[nodiscard]] OSErr getLanguageTag(const ReadOf<Track>& read);
[[nodiscard]] OSErr setLanguageTag(const WriteOf<Track>& write);
[[nodiscard]] OSErr getLocale(const ReadOf<Track>& read);
[[nodiscard]] OSErr setLocale(const WriteOf<Track>& write);
