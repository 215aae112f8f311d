#include "movie/data_ref_resolution.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "foundation/aliases.h"
#include "host/counting.h"
#include "host/errors.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/media_data.h"
#include "kinemo/own_plug_ins/clip_marks.h"
#include "kinemo/own_plug_ins/data_sources.h"
#include "kinemo/own_plug_ins/refused_data.h"
#include "kinemo/stored_movies.h"
#include "movie/handles.h"
#include "movie/records.h"
#include "moviefile/former_data.h"
#include "moviefile/held_files.h"
#include "moviefile/security_policy.h"

namespace {

// A data reference of a media, and what the media says of it.
struct Reference {
  Media media;
  std::int16_t index;
  OwnedHandle dataRef;
  OSType type = 0;
  std::uint32_t attributes = 0;
  bool isPlayed = true;

  ComponentInstance handler() const { return (*media)->handler; }
  bool isAlias() const { return type == 'alis' || type == 'rsrc'; }
  bool read() {
    return MediaGetDataRefBlob(handler(), index, dataRef.out(), &type, &attributes) == noErr &&
           Handle{dataRef};
  }
  void mark(bool unresolved) {
    attributes = unresolved ? attributes | dataRefWasNotResolved : attributes & ~dataRefWasNotResolved;
    MediaSetDataRefBlobAttributes(handler(), index, attributes);
  }
};

// A track may have no media, or one whose handler was never said.
OSErr countOf(Media media, std::int16_t* count) {
  *count = 0;
  if (!media || !(*media)->handler) return noErr;
  return static_cast<OSErr>(MediaGetDataRefBlobCount((*media)->handler, count));
}

class Search {
 public:
  Search(Movie movie, std::uint32_t flags, MovieLocation location, const PublicMovieReadState& reading)
      : movie_(movie), flags_(flags), location_(location), reading_(reading) {
    const KMSecurityPolicy policy = reading.options->securityPolicy;
    std::uint32_t zoneFlags = 0;
    constexpr std::uint32_t canBeSetNow = 0x2;
    if (policy &&
        KMSecurityPolicyGetPropertyInfo(policy, 'fbi ', 'zone', nullptr, nullptr, &zoneFlags) == noErr &&
        zoneFlags & canBeSetNow) {
      aliasFlags_ = dontMountVolumes;
    }
    aliasFlags_ |= flags;
  }

  DataRefsFound run() {
    const FormerDataOfAll data(movie_);  // in files that may have to be told from others
    std::vector<Reference> all = references();
    // A clip can have lost its pictures, and still be heard in another track.
    std::set<Name> played;
    for (const Reference& each : all) {
      if (each.isPlayed) played.insert(nameOf(each));
    }
    for (Reference& each : all) {
      if (found_.error) break;
      each.isPlayed = played.contains(nameOf(each));
      resolve(each);
    }
    for (const ComponentInstance each : askedAnew_) openAnew(each, 0);
    return found_;
  }

 private:
  static constexpr std::uint32_t dontMountVolumes = 0x2000;
  static constexpr std::uint32_t onlyThere =
      newMovieDontResolveDataRefs | newMovieDontAskUnresolvedDataRefs | dontMountVolumes;

  std::vector<Reference> references() {
    std::vector<Reference> all;
    for (std::int32_t i = 0; !found_.error && i < (*movie_)->trackCount; ++i) {
      Media media = (*(*movie_)->tracks[i])->media;
      std::int16_t count = 0;
      found_.error = countOf(media, &count);
      if (found_.error || count == 0) continue;
      const std::vector<bool> played = playedDataOf((*media)->handler);
      for (const std::int16_t index : upTo(count)) {
        Reference reference{media, index, {}};
        reference.isPlayed = played[static_cast<std::size_t>(index) - 1];
        found_.hasReferences |= reference.isPlayed;
        if (reference.read()) all.push_back(std::move(reference));
      }
    }
    return all;
  }
  bool resolvesNothing() const { return flags_ & newMovieDontResolveDataRefs; }

  void resolve(Reference& reference) {
    if (location_.dataRef && reference.attributes & dataRefIsSelfReference) {
      useOwnFile(reference);
      found_.any = true;
      return;
    }
    const HeldFiles* const files = reading_.options->files;
    if (files && files->refuseTo(reference.media, reference.index)) {
      reference.mark(true);
      return;
    }
    if (files && files->giveTo(reference.media, reference.index)) {
      reference.mark(false);
      found_.any = true;
      return;
    }
    if (const OSErr refusal = whyNotUsed(reading_, reference.dataRef, reference.type)) {
      takeOut(reference, reference.dataRef, refusal);
      return;
    }
    if (reference.isAlias() && (resolvesNothing() || reference.attributes & dataRefWasNotResolved)) return;
    const Name name = nameOf(reference);
    std::string marks = marksOf(reference);
    const Place* const known = findKnown(reference, marks);
    if (known && known->error != noErr) {
      if (reference.isPlayed) noteFailure(known->error);
      reference.mark(true);
      return;
    }
    if (known && take(*known, reference) && reference.isAlias()) {
      found_.any = true;
      return;
    }
    const OwnedHandle before(copyOf(reference.dataRef));
    bool changed = false;
    OSErr error = find(reference, &changed);
    const bool isCancelled = error == userCanceledErr && (*movie_)->references.resolveCancelled;
    if (isCancelled || error == memFullErr) {  // which says nothing of the data
      found_.error = error;
      return;
    }
    if (error == refusedByPolicy) {
      takeOut(reference, before, error);
      return;
    }
    if (error == noErr) {
      found_.any = true;
      // The clip may lie elsewhere in its file. Another track knows it by its old place still.
      const std::string before = std::exchange(marks, marksOf(reference));
      found_.changed |= changed || marks != before;
    } else if (reference.isPlayed) {
      noteFailure(error);
    }
    if (error != noErr || changed) put(reference, reference.dataRef, reference.type);
    if (error != noErr) reference.mark(true);
    if (error == noErr || reference.isAlias())
      known_.emplace(name, Place{error, marks, std::move(reference.dataRef)});
  }

  void noteFailure(OSErr error) {
    if (!found_.firstFailure) found_.firstFailure = error;
    found_.lastFailure = error;
  }

  // A mark alone would not do: whoever copies the media's data opens the file all the same.
  void takeOut(Reference& reference, Handle name, OSErr refusal) {
    if (reference.isPlayed) noteFailure(refusal);
    const OwnedHandle nothing(QRMemNewHandle(0));
    MediaSetDataRefBlob(reference.handler(), reference.index, nothing, 'null');
    reference.mark(true);
    const RefusedData refused{name, reference.type, location_.dataRef, location_.type};
    if (refusal == refusedByPolicy)
      MediaSetPrivateInfo(reference.handler(), mediaDataIsRefused, reference.index, &refused);
  }

  static Handle copyOf(Handle handle) { return QRMemHandToHand(&handle) == noErr ? handle : nullptr; }

  void useOwnFile(Reference& reference) {
    // An empty reference was never about another place.
    const bool isEmpty = QRMemGetHandleSize(reference.dataRef) == 0;
    if (reference.type != location_.type || !EqualHandles_priv(reference.dataRef, location_.dataRef)) {
      const ComponentInstance handler = reference.handler();
      // The handler is not to look for the data yet.
      if (resolvesNothing()) MediaSetPrivateInfo(handler, 'dsdh', 1, 0);
      MediaSetDataRefBlob(handler, reference.index, location_.dataRef, location_.type);
      if (resolvesNothing()) MediaSetPrivateInfo(handler, 'dsdh', 0, 0);
      if (!isEmpty) found_.changed = true;
    }
    reference.mark(false);
  }

  static ComponentResult openAnew(ComponentInstance dataHandler, std::uint8_t isNew) {
    return KMSetComponentProperty(dataHandler, 'dhlr', dataHandlerOpensAnew, sizeof isNew, &isNew);
  }

  // Lets the reference name the data where it is now. What nobody plays is not looked for, nor is anybody asked.
  OSErr find(Reference& reference, bool* changed) {
    OSErr error = noErr;
    if (reference.isAlias()) {
      const Handle from = location_.type == 'alis' ? location_.dataRef : nullptr;
      error = DKResolveAlias_priv(reference.dataRef, from,
                                  reference.isPlayed ? aliasFlags_ : aliasFlags_ | onlyThere, changed,
                                  reference.media, reference.index);
    } else {
      // Each takes one of the components that the program can open.
      if (resolvesNothing() || !reference.isPlayed) return noErr;
      ComponentInstance dataHandler = nullptr;
      const ComponentResult opened = MediaGetDataHandler(reference.handler(), reference.index, &dataHandler);
      if (opened == refusedByPolicy || opened == memFullErr) return static_cast<OSErr>(opened);
      if (opened != noErr || !dataHandler) return noErr;
      // A movie without a place was stored by somebody who has its data open.
      if (location_.dataRef && openAnew(dataHandler, 1) == noErr) askedAnew_.push_back(dataHandler);
      ComponentResult result = DataHResolveDataRef(dataHandler, reference.dataRef, changed,
                                                   (flags_ & newMovieDontAskUnresolvedDataRefs) != 0);
      if (notImplemented(result)) result = noErr;  // the data is where the reference says
      error = static_cast<OSErr>(result);
    }
    if (error == userCanceledErr || error == memFullErr) return error;
    // It may lie elsewhere than its name says.
    return error != noErr ? OSErr{unresolvedDataRef}
                          : whyNotUsed(reading_, reference.dataRef, reference.type);
  }

  static void put(const Reference& to, Handle dataRef, OSType type) {
    // Of a clip that lost its end the file can't tell all marks again. The user may have chosen another one.
    OwnedHandle marks;
    if (type == 'alis' && likenessOfFile(to.handler(), to.index, dataRef) != Likeness::other)
      MediaGetPrivateInfo(to.handler(), mediaDataMarks, to.index, marks.out());
    MediaSetDataRefBlob(to.handler(), to.index, dataRef, type);
    if (Handle{marks}) MediaSetPrivateInfo(to.handler(), mediaDataMarks, to.index, Handle{marks});
  }

  using Name = std::pair<OSType, std::string>;
  static Name nameOf(const Reference& reference) {
    return {reference.type, std::string(bytesIn(reference.dataRef))};
  }

  static std::string marksOf(const Reference& reference) {
    OwnedHandle marks;
    MediaGetPrivateInfo(reference.handler(), mediaDataMarks, reference.index, marks.out());
    return Handle{marks} ? std::string(bytesIn(marks)) : "";
  }

  // Where a clip was found, or why it was not.
  struct Place {
    OSErr error;
    std::string marks;
    OwnedHandle dataRef;
  };
  // Many tracks play from one file. But cameras give many clips one name, and one can have taken the place of another.
  const Place* findKnown(const Reference& reference, const std::string& marks) const {
    const auto [first, last] = known_.equal_range(nameOf(reference));
    auto place = std::find_if(first, last, [&](const auto& known) { return known.second.marks == marks; });
    if (place == last) {
      place = std::find_if(first, last, [&](const auto& known) {
        return known.second.error == noErr &&
               (!reference.isAlias() ||
                likenessOfFile(reference.handler(), reference.index, known.second.dataRef) == Likeness::same);
      });
    }
    return place == last ? nullptr : &place->second;
  }
  static bool take(const Place& place, Reference& reference) {
    if (EqualHandles_priv(place.dataRef, reference.dataRef)) return true;
    put(reference, place.dataRef, reference.type);
    return reference.read();
  }

  Movie movie_;
  std::uint32_t flags_;
  std::uint32_t aliasFlags_ = 0;
  MovieLocation location_;
  const PublicMovieReadState& reading_;
  DataRefsFound found_;
  std::vector<ComponentInstance> askedAnew_;

  std::multimap<Name, Place> known_;  // of the clips that the film knows by a name
};

}  // namespace

DataRefsFound resolveDataRefs(Movie movie, std::uint32_t flags, MovieLocation location,
                              const PublicMovieReadState& reading) {
  constexpr DataRefsFound isShort{.error = memFullErr};
  return withoutExceptionsOr(isShort, [&] { return Search(movie, flags, location, reading).run(); });
}
