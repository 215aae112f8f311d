// Searching for the file behind an alias, with a dialog that shows it and lets the user stop it.
#include <algorithm>
#include <optional>

#include "foundation/aliases.h"
#include "foundation/data_handlers.h"
#include "foundation/data_references.h"
#include "foundation/library_dialog.h"
#include "host/clock.h"
#include "host/grevel/cursor.h"
#include "host/grevel/geometry.h"
#include "host/lost_files.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "kinemo/threads.h"
#include "ui/dialogs.h"

namespace {

constexpr std::uint32_t widely = searchAllVolumes | searchMore;
constexpr std::int16_t progressDialog = -19100;
constexpr std::int16_t stopButton = 1;

// The host's calls have one name for each of the two ways to name a file.
OSErr resolve(const FSSpec* from, Handle alias, FSSpec* target, bool* changed) {
  return ResolveAlias(from, alias, target, changed);
}
OSErr resolve(const FSRef* from, Handle alias, FSRef* target, bool* changed) {
  return FSResolveAlias(from, alias, target, changed);
}
OSErr update(const FSSpec* from, const FSSpec* target, Handle alias) {
  return UpdateAlias(from, target, alias, nullptr);
}
OSErr update(const FSRef* from, const FSRef* target, Handle alias) {
  return FSUpdateAlias(from, target, alias, nullptr);
}
OSErr match(const FSSpec* from, std::uint32_t rules, Handle alias, FSSpec* target, bool* needsUpdate,
            AliasFilter filter, void* context) {
  std::int16_t count = 1;
  return MatchAlias(from, rules, alias, &count, target, needsUpdate, filter, context);
}
OSErr match(const FSRef* from, std::uint32_t rules, Handle alias, FSRef* target, bool* needsUpdate,
            AliasFilter filter, void* context) {
  std::int16_t count = 1;
  return FSMatchAlias(from, rules, alias, &count, target, needsUpdate, filter, context);
}

}  // namespace

// The dialog of a search, which is made when that takes a while: a film can name thousands of files that are gone.
class SearchProgress {
 public:
  SearchProgress(Handle alias, AliasSearchContext* context) : alias_(alias) { context->progress = this; }
  ~SearchProgress() {
    if (dialog_) DisposeDialog(dialog_);
  }
  SearchProgress(const SearchProgress&) = delete;
  SearchProgress& operator=(const SearchProgress&) = delete;

  // NULL when there is none.
  DialogPtr show() {
    if (resources_) return dialog_;
    resources_.emplace();
    device_.emplace();
    if (!resources_->areOpen()) return nullptr;
    nameInDialogs(alias_);
    dialog_ = KMGetNewDialog_priv(progressDialog, nullptr, inFrontOfAll, 0);
    if (!dialog_) return nullptr;
    ShowWindow(GetDialogWindow(dialog_));
    DrawDialog(dialog_);
    InitCursor();
    return dialog_;
  }

 private:
  Handle alias_;
  std::optional<LibraryResourcesInUse> resources_;
  std::optional<MainDeviceInUse> device_;
  DialogPtr dialog_ = nullptr;
};

namespace {

template <typename Item>
OSErr search(const Item* from, std::uint32_t rules, Handle alias, Item* target, bool* needsUpdate,
             AliasSearchContext* context) {
  if (!(rules & widely) && !context->media)
    return match(from, rules, alias, target, needsUpdate, nullptr, nullptr);
  if (!(rules & widely) || rules & searchWithoutUser)
    return match(from, rules, alias, target, needsUpdate, myAliasFilter, context);
  SearchProgress progress(alias, context);
  const OSErr error = match(from, rules, alias, target, needsUpdate, myAliasFilter, context);
  context->progress = nullptr;
  return error;
}

// Whether something else certainly lies there now, as on another card in the same camera, or where a clip was rendered
// anew into its own file. Films that were saved before there were marks know it only by its date, or its samples.
bool isOtherFile(AliasSearchContext* context, const FSRef& file) {
  FSSpec spec;
  if (!context->media || FSGetCatalogInfo(&file, 0, nullptr, nullptr, &spec, nullptr) != noErr) return false;
  const Likeness bytes = compareBytes(*context, spec);
  const bool isAsItWas = IsFileOfAlias(context->alias, &file) && HasDataOfAlias(context->alias, &file);
  if (bytes == Likeness::same || (bytes == Likeness::unknown && isAsItWas)) return false;
  // Where the clip lay there can be silence by now, which tells nothing.
  if (followClip(context->media, context->dataRefIndex, spec)) return false;
  return bytes == Likeness::other || compareWithFormer(dataOf(context, spec), spec) == Likeness::other;
}

bool isSameFile(AliasSearchContext* context, const FSSpec& spec, const FSRef& file) {
  const bool isOfAlias = IsFileOfAlias(context->alias, &file);
  // The clip itself may have lost its end.
  if (!doesMediaLikeFile_priv(context->media, context->dataRefIndex, &spec))
    return isOfAlias && compareBytes(*context, spec) == Likeness::same;
  if (isOfAlias) return !isOtherFile(context, file);
  if (dataOf(context, spec).end == 0) return true;
  const Likeness likeness = isLargeEnough(context, spec) ? compareWithLost(context, spec) : Likeness::other;
  return likeness == Likeness::same ||
         (likeness == Likeness::unknown && IsLikeFileOfAlias(context->alias, &file)) ||
         followClip(context->media, context->dataRefIndex, spec);
}

FSRef asRef(const FSRef& file) { return file; }
FSRef asRef(const FSSpec& spec) {
  FSRef file{};
  FSpMakeFSRef(&spec, &file);
  return file;
}

template <typename Item>
AliasSearchContext contextFor(Handle alias, const Item* from, Media media, std::int16_t dataRefIndex) {
  AliasSearchContext context;
  context.media = media;
  context.dataRefIndex = dataRefIndex;
  context.alias = alias;
  for (const Item* start : {from, static_cast<const Item*>(nullptr)}) {
    Item place;
    if (media && resolve(start, alias, &place, nullptr) == noErr) context.places.push_back(asRef(place));
  }
  return context;
}

template <typename Item>
OSErr resolveWithFlags(Handle alias, const Item* from, std::uint32_t rules, Item* target, bool* changed,
                       Media media, std::int16_t dataRefIndex, std::uint32_t flags) {
  if (!target) return paramErr;
  bool needsUpdate = false;
  OSErr error;
  AliasSearchContext context = contextFor(alias, from, media, dataRefIndex);
  if (KMGetThreadGuardMode() != 0) {
    error = resolve(from, alias, target, &needsUpdate);
    if (error == noErr && isOtherFile(&context, asRef(*target))) {
      error = fnfErr;
      needsUpdate = false;
    }
    if (error == noErr && needsUpdate) error = update(from, target, alias);
  } else {
    error = search(from, rules, alias, target, &needsUpdate, &context);
    if (error == noErr && needsUpdate && !(flags & keepAlias)) error = update(from, target, alias);
  }
  if (changed) *changed = needsUpdate;
  return error;
}

// An alias in place of the file that refers to the target; one that leads nowhere does not count.
template <typename Item>
OSErr resolveFromAlias(Handle alias, Handle from, std::uint32_t rules, Item* target, bool* changed,
                       Media media, std::int16_t dataRefIndex, std::uint32_t flags) {
  constexpr std::uint32_t quickly = searchNearby | searchWithoutUser;
  Item file;
  const bool found =
      from && resolveWithFlags<Item>(from, nullptr, quickly, &file, nullptr, nullptr, 0, flags) == noErr;
  return resolveWithFlags(alias, found ? &file : nullptr, rules, target, changed, media, dataRefIndex, flags);
}

bool isStopButtonHit(DialogPtr dialog) {
  EventRecord event;
  if (!GetNextEvent(1 << eventMouseDown, &event)) return false;
  CGrafPtr port;
  GetPort(&port);
  SetPort(GetDialogPort(dialog));
  GlobalToLocal(&event.where);
  ControlHandle button = nullptr;
  Rect bounds{};
  GetDialogItem(dialog, stopButton, nullptr, &button, &bounds);
  const bool isHit = PtInRect(event.where, &bounds) && TrackControl(button, event.where) != 0;
  SetPort(port);
  return isHit;
}

void flashStopButton(DialogPtr dialog) {
  ControlHandle button = nullptr;
  GetDialogItem(dialog, stopButton, nullptr, &button, nullptr);
  HiliteControl(button, 1);
  Delay(5);
  HiliteControl(button, 0);
}

// Called now and then during a search: whether the user wants it to end.
bool isToStop(AliasSearchContext* context) {
  if (KMGetThreadGuardMode() != 0) return true;
  const DialogPtr dialog = context->progress ? context->progress->show() : nullptr;
  bool stops = dialog && IsWindowVisible(GetDialogWindow(dialog)) && isStopButtonHit(dialog);
  if (CheckEventQueueForUserCancel()) {
    stops = true;
    if (dialog) flashStopButton(dialog);
  }
  return stops;
}

}  // namespace

void nameInDialogs(Handle alias) {
  HFSUniStr255 name;
  if (FSCopyAliasInfo(alias, &name, nullptr, nullptr, nullptr) != noErr) return;
  const Owned<MRStringRef> text(MRStringCreateWithCharacters(nullptr, name.unicode, name.length));
  // As other programs of this machine show it.
  if (text) ParamTextWithMRString(0, exchangeColonsAndSlashes(text));
}

bool myAliasFilter(const CatalogRecord* candidate, bool* quit, void* data) {
  auto* context = static_cast<AliasSearchContext*>(data);
  *quit = false;
  if (!candidate) {
    *quit = isToStop(context);
    return false;
  }
  if (!context->media) return false;
  FSSpec spec;
  FSRef file;
  FSMakeFSSpec(candidate->volume, candidate->folder, candidate->name, &spec);
  if (FSpMakeFSRef(&spec, &file) != noErr) return true;
  if (FSRef target = file; FSResolveAliasFile(&target, true, nullptr, nullptr) != noErr) return true;
  const bool isInPlace = std::ranges::any_of(
      context->places, [&](const FSRef& place) { return FSCompareFSRefs(&place, &file) == noErr; });
  return isInPlace ? isOtherFile(context, file) : !isSameFile(context, spec, file);
}

OSErr DorvikResolveAliasWithFlags_priv(Handle alias, const FSSpec* from, std::uint32_t rules, FSSpec* target,
                                       bool* changed, Media media, std::int16_t dataRefIndex,
                                       std::uint32_t flags) {
  return resolveWithFlags(alias, from, rules, target, changed, media, dataRefIndex, flags);
}
OSErr DorvikResolveAlias_priv(Handle alias, const FSSpec* from, std::uint32_t rules, FSSpec* target,
                              bool* changed, Media media, std::int16_t dataRefIndex) {
  return resolveWithFlags(alias, from, rules, target, changed, media, dataRefIndex, 0);
}
OSErr DorvikResolveAlias2WithFlags_priv(Handle alias, Handle from, std::uint32_t rules, FSSpec* target,
                                        bool* changed, Media media, std::int16_t dataRefIndex,
                                        std::uint32_t flags) {
  return resolveFromAlias(alias, from, rules, target, changed, media, dataRefIndex, flags);
}
OSErr DorvikResolveAlias2_priv(Handle alias, Handle from, std::uint32_t rules, FSSpec* target, bool* changed,
                               Media media, std::int16_t dataRefIndex) {
  return resolveFromAlias(alias, from, rules, target, changed, media, dataRefIndex, 0);
}

OSErr DorvikFSResolveAliasWithFlags_priv(Handle alias, const FSRef* from, std::uint32_t rules, FSRef* target,
                                         bool* changed, Media media, std::int16_t dataRefIndex,
                                         std::uint32_t flags) {
  return resolveWithFlags(alias, from, rules, target, changed, media, dataRefIndex, flags);
}
OSErr DorvikFSResolveAlias_priv(Handle alias, const FSRef* from, std::uint32_t rules, FSRef* target,
                                bool* changed, Media media, std::int16_t dataRefIndex) {
  return resolveWithFlags(alias, from, rules, target, changed, media, dataRefIndex, 0);
}
OSErr DorvikFSResolveAlias2WithFlags_priv(Handle alias, Handle from, std::uint32_t rules, FSRef* target,
                                          bool* changed, Media media, std::int16_t dataRefIndex,
                                          std::uint32_t flags) {
  return resolveFromAlias(alias, from, rules, target, changed, media, dataRefIndex, flags);
}
OSErr DorvikFSResolveAlias2_priv(Handle alias, Handle from, std::uint32_t rules, FSRef* target, bool* changed,
                                 Media media, std::int16_t dataRefIndex) {
  return resolveFromAlias(alias, from, rules, target, changed, media, dataRefIndex, 0);
}
