/*
 * Copies the matte given for a track into pixels of its own and, when asked, lays them at their
 * place in an erased picture of the track's size, which is kept for the next call with the same
 * size.
 */
#include "track_matte.h"

#include "host/errors.h"
#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "host/grevel/transfer.h"
#include "kinemo/pixel_copies.h"

OSErr TrackMatte::set(PixMapHandle matte) {
  // Both go first, so that after an error no older matte stays, and ofTrack() makes the whole anew
  // even for an unchanged size.
  pixels_.clear();
  whole_.clear();
  if (!matte) return noErr;
  if (!*matte) return paramErr;
  place_ = (*matte)->bounds;
  const OSErr error = pixels_.create(static_cast<std::int16_t>(place_.right - place_.left),
                                     static_cast<std::int16_t>(place_.bottom - place_.top));
  if (error != noErr) return error;
  const SavedWorld saved;
  SetGWorld(pixels_.world(), nullptr);
  const Rect all = pixels_.bounds();
  return CodecCopyBits(*matte, *GetPortPixMap(pixels_.world()), &place_, &all, copyMode, nullptr);
}

const Picture* TrackMatte::ofTrack(std::int16_t width, std::int16_t height) {
  if (!isSet()) return nullptr;
  const Rect track{0, 0, height, width};
  if (whole_.world() && whole_.bounds() == track) return &whole_;
  if (whole_.create(width, height) != noErr) return nullptr;
  const SavedWorld saved;
  SetGWorld(whole_.world(), nullptr);
  EraseRect(&track);
  const Rect all = pixels_.bounds();
  CopyBits(*GetPortPixMap(pixels_.world()), *GetPortPixMap(whole_.world()), &all, &place_, copyMode, nullptr);
  return &whole_;
}
