// How an error is left alone on purpose: with the reason, which comes first.
//
//   dropError("the old file stays as well", removeFile(copy));
//
// Inner functions that answer an error are [[nodiscard]], so nobody drops one without a word. Those are not that
// close, dispose of, wake or tell something: their error only says that there was nobody. All errors that are
// dropped, and why:
//
//   grep -rnA2 --include='*.cpp' --include='*.h' 'dropError('
#pragma once

#include "host/types.h"

template <typename Error>
constexpr void dropError(const char* /*reason*/, Error) {}
