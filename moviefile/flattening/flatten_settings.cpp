/*
 * Asks a client's procedure, one property at a time, how to flatten a movie, and takes a usual
 * value where it gives none. The constructor settles what holds for the whole movie and keeps it
 * in the public fields; tracks and atoms are asked about when their methods are called. The
 * questions all go through ask(), which hands over the address and size of a variable to fill.
 */
#include "moviefile/flattening/flatten_settings.h"

#include <algorithm>

#include "host/drop_error.h"
#include "host/memory.h"
#include "kinemo/errors.h"
#include "movie/records.h"
#include "movie/time_scale.h"

template <typename T>
OSErr FlattenSettings::ask(OSType property, T* value) const {
  return procedure_ ? procedure_('flat', property, sizeof *value, value, nullptr, refCon_)
                    : OSErr{flattenNotGiven};
}

// After an error the value is thrown away, even if the procedure has written to it.
template <typename T>
T FlattenSettings::answer(OSType property, T usual) const {
  T value{};
  return ask(property, &value) == noErr ? value : usual;
}

// An error or a time of 0 gives the usual time; a negative time or a scale that is not positive
// gives 0. In a movie scale of 600, 500 milliseconds become 300.
TimeValue FlattenSettings::duration(OSType property, std::int64_t milliseconds) const {
  const TimeRecord usual{milliseconds, 1000, nullptr};
  TimeRecord time = property == 'indr' ? usual : TimeRecord{};
  if (ask(property, &time) != noErr || time.value == 0) time = usual;
  if (time.scale <= 0 || scale_ <= 0 || time.value < 0) return 0;
  return limitedTimeValue(convertedToScale(time.value, time.scale, scale_));
}

FlattenSettings::FlattenSettings(Movie movie, KMFlattenCallBackUPP procedure, Word refCon)
    : procedure_(procedure), refCon_(refCon), scale_((*movie)->timeScale) {
  const auto isOn = [&](OSType property, std::uint8_t usual) { return answer(property, usual) != 0; };
  initial = (*movie)->duration;
  fragment = singleTrackSlice = slice = 0;
  writesFragments = isOn('mfrg', 0);
  if (writesFragments) {
    // Fifteen seconds, multiplied in a wide type so that large scales do not overflow, and at
    // least 1.
    const TimeValue usual = limitedTimeValue(std::max<wide>(wide{scale_} * 15, 1));
    const auto orUsual = [](TimeValue time, TimeValue other) { return time > 0 ? time : other; };
    initial = orUsual(duration('mfid', 15'000), usual);
    fragment = orUsual(duration('mffd', 10'000), usual);
    // Needs `fragment`, which stands in for a time that is not positive.
    singleTrackSlice = orUsual(duration('xtrd', 10'000'000), fragment);
  }
  copiesPreloadedFirst = isOn('prld', 0);
  interleaves = isOn('inlt', 1);
  if (interleaves) slice = duration('indr', 500);
  // Half a second, but never 0: a scale of 1 gives 1.
  if (slice == 0) slice = std::max(scale_ / 2, 1);
  honoursPreroll = isOn('mprt', 1);
  allowsFreeAtoms = isOn('frea', 1);
  fileType = answer<OSType>('mftp', 0);
  creator = answer<OSType>('fcrt', procedure ? 'KNPL' : 0);
}

std::uint32_t FlattenSettings::trackFlags(Track track) const {
  FlattenTrackSettings settings{track, 0};
  return ask('tfss', &settings) == noErr ? settings.flags : 0;
}

OSErr FlattenSettings::getAtoms(OSType property, Handle* atoms) const {
  const OSErr error = ask(property, atoms);
  // No answer is no failure: the caller gets noErr and NULL. Other errors come back, with NULL
  // too.
  if (error == noErr) return noErr;
  *atoms = nullptr;
  return error == flattenNotGiven ? OSErr{noErr} : error;
}

std::int64_t FlattenSettings::lengthOf(Handle movieAtom) const {
  const auto size = static_cast<std::uint32_t>(QRMemGetHandleSize(movieAtom));
  FlattenMovieAtom atom{movieAtom, size};
  return ask('cfml', &atom) == noErr ? atom.length : size;
}

void FlattenSettings::complete(Handle* movieAtom) const {
  dropError("most clients add nothing", ask('cfma', movieAtom));
}
