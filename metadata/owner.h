// Whom metadata belong to.
#pragma once

#include "host/memory.h"
#include "metadata/user_data.h"

// A movie, a track or a media, which clients may dispose of before their metadata; or a table of samples
// ('stbl') or nobody ('self'), which are always there.
struct MetaDataOwner {
  OSType kind = 'self';
  Word owner;  // as it was given, good only while it is there

  MetaDataOwner() = default;
  MetaDataOwner(Word given, OSType givenKind)
      : kind(givenKind), owner(given), record_(isRecord() ? LentHandle(given.to<Handle>()) : LentHandle()) {}

  bool isThere() const { return isRecord() ? record_.get() != nullptr : kind == 'self' || kind == 'stbl'; }
  void hasChanged() const {
    if (isThere()) bumpOwnerSeed(owner, kind);
  }
  void leave() { record_ = {}; }

 private:
  bool isRecord() const { return kind == 'moov' || kind == 'trak' || kind == 'mdia'; }
  LentHandle record_;
};
