// The data handler for URLs of files: data references of type 'url ' that begin with "file:".
//
// It keeps the URL and leaves the file to an instance of the file data handler, to which it hands on most
// calls.
#include <cstring>
#include <new>

#include "host/aliases.h"
#include "host/components.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/text.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/data_handlers.h"
#include "kinemo/errors.h"
#include "kinemo/handles.h"
#include "shared/storage.h"
#include "shared/url_references.h"

namespace {

// One of these stands behind each open instance: `open` attaches it as the instance's storage and
// `deleteStorage` takes it away on close. `url` is empty until a reference has been set. Where a
// call changes the file of `file`, `url` must be brought along, since `getDataRef` answers from
// `url` alone while reading and writing go to `file`.
struct FileURL {
  OwnedInstance file;
  OwnedHandle url;
};

// The storage is attached last, once the file data handler's instance is open. A failure before
// that just deletes `self` and leaves nothing behind in `instance`.
OSErr open(Word, ComponentInstance instance) {
  const ComponentDescription files{'dhlr', 'alis', 'vlmr', 0, 0};
  const Component component = FindNextComponent(nullptr, &files);
  if (!component) return noHandlerFound;
  auto* self = new (std::nothrow) FileURL;
  if (!self) return memFullErr;
  const OSErr error = OpenAComponent(component, self->file.out());
  if (error != noErr) {
    delete self;
    return error;
  }
  SetComponentInstanceStorage(instance, self);
  return noErr;
}

// --- URLs in handles

bool isOfFile(MRURLRef url) { return hasScheme(url, MRLiteral("file")); }

OSErr write(MRURLRef url, Handle* reference) {
  const URL absolute(MRURLCopyAbsoluteURL(url));
  MRStringRef text = absolute ? MRURLGetString(absolute) : nullptr;
  if (!text) return memFullErr;
  const MRIndex room = MRStringGetLength(text) + 1;
  OwnedHandle made(QRMemNewHandle(room));
  if (!made) return memFullErr;
  if (!MRStringGetCString(text, *made, room, encodingASCII)) return paramErr;
  *reference = made.release();
  return noErr;
}

// The file of a URL as an alias.
OSErr aliasOf(Handle url, OwnedHandle* alias) {
  const ComponentDescription files{'dhlr', 'alis', 'vlmr', 0, 0};
  // A second instance does the conversion, so that the one in a `FileURL` keeps the reference it
  // has.
  OwnedInstance file;
  const OSErr error = OpenAComponent(FindNextComponent(nullptr, &files), file.out());
  if (error != noErr) return error;
  DataHSetDataRefWithAnchor(file, nullptr, 'url ', url);
  return static_cast<OSErr>(DataHGetDataRef(file, alias->out()));
}

// --- The data reference

OSErr canUseDataRef(FileURL*, Handle reference, std::uint32_t* abilities) {
  if (!abilities) return paramErr;
  // Just the scheme is looked at: the file need not exist. A URL of another scheme gets no
  // abilities, but that is an answer and not an error.
  const URL url = parseReference(reference);
  *abilities = isOfFile(url) ? dataRefCanRead | dataRefReadsBest | dataRefCanWrite | dataRefWritesBest |
                                   dataRefCanWriteStream
                             : 0;
  return noErr;
}

// Both ways of setting a URL end here. A URL of another scheme is turned away before anything
// changes. The text is kept before the file data handler is asked, so `getDataRef` can give the
// URL back even if that handler then reports an error, whose code is still returned.
OSErr take(FileURL* self, const URL& url) {
  if (!isOfFile(url)) return unresolvedDataRef;
  OwnedHandle text;
  if (const OSErr error = write(url, text.out()); error != noErr) return error;
  self->url = std::move(text);
  return static_cast<OSErr>(DataHSetDataRefWithAnchor(self->file, nullptr, 'url ', self->url));
}

OSErr setDataRef(FileURL* self, Handle reference) { return take(self, parseReference(reference)); }

// For type 'url ' the anchor is read as a URL too, and the reference is parsed with it. For other
// types the file data handler does the work; the anchor, still a URL, is turned into an alias for
// it first.
OSErr setDataRefWithAnchor(FileURL* self, Handle anchor, OSType type, Handle reference) {
  if (type == 'url ') return take(self, parseReference(reference, parseReference(anchor)));
  OwnedHandle from, url;
  if (const OSErr error = aliasOf(anchor, &from); error != noErr) return error;
  const ComponentResult result = DataHSetDataRefWithAnchor(self->file, from, type, reference);
  // An unresolved reference counts as set here, as in `take`, so the URL is read back from the
  // file data handler in that case too. After other errors the URL kept so far stays.
  if (result == noErr || result == unresolvedDataRef) {
    DataHGetDataRefAsType(self->file, 'url ', url.out());
    self->url = std::move(url);
  }
  return static_cast<OSErr>(result);
}

// The caller gets a copy of his own: QRMemHandToHand puts a new handle in place of the one in
// `copy`, and `self->url` stays with this instance. `*reference` is written only if copying
// worked.
OSErr getDataRef(FileURL* self, Handle* reference) {
  if (!reference) return paramErr;
  // Nothing has been set yet, or no URL could be had for what was set.
  if (!Handle{self->url}) return invalidDataRef;
  Handle copy = self->url;
  const OSErr error = QRMemHandToHand(&copy);
  if (error == noErr) *reference = copy;
  return error;
}
OSErr getDataRefAsType(FileURL* self, OSType type, Handle* reference) {
  return type == 'url ' ? getDataRef(self, reference)
                        : static_cast<OSErr>(DataHGetDataRefAsType(self->file, type, reference));
}

// Compares files and not text: the reference becomes an alias, which the file data handler
// compares with its own. Two spellings of a URL can thus be the same.
OSErr compareDataRef(FileURL* self, Handle reference, bool* isSame) {
  OwnedHandle other;
  if (!isSame) return paramErr;
  *isSame = false;
  // What is no file URL, or gives no alias, is simply not the same; the caller sees noErr and
  // false.
  if (!isOfFile(parseReference(reference)) || aliasOf(reference, &other) != noErr) return noErr;
  return static_cast<OSErr>(DataHCompareDataRef(self->file, other, isSame));
}

// A URL does not change when its file moves, but for the handler's own.
OSErr resolveDataRef(FileURL* self, Handle reference, bool* isChanged, bool) {
  if (isChanged) *isChanged = false;
  FSRef file;
  OwnedHandle given, alias, now;
  bool hasMoved = false;
  const URL url = parseReference(reference);
  // The reference is rewritten only if every step holds: it is this handler's own URL, and the
  // file data handler finds that its file has moved. `write` brings the given URL into the same
  // form as `self->url` first, as EqualHandles compares bytes. `given` stays empty for other
  // schemes, because the test for the scheme comes first.
  if (isOfFile(url) && write(url, given.out()) == noErr && EqualHandles(given, self->url) &&
      DataHGetDataRef(self->file, alias.out()) == noErr &&
      DataHResolveDataRef(self->file, Handle{alias}, &hasMoved, true) == noErr && hasMoved &&
      FSResolveAlias(nullptr, alias, &file, nullptr) == noErr) {
    OSErr error = write(URL(MRURLCreateFromFSRef(nullptr, &file)), now.out());
    // The new URL goes into the caller's own handle, which therefore stays valid, and `*isChanged`
    // is true only if that worked.
    if (error == noErr) error = CopyHandleData(now, reference);
    if (isChanged) *isChanged = error == noErr;
    return error;
  }
  // In all other cases nothing is rewritten, and the answer tells whether the URL leads to a file
  // now.
  return isOfFile(url) && MRURLGetFSRef(url, &file) ? noErr : unresolvedDataRef;
}

// The file data handler picks the file, so its URL has to be asked for afterwards. The kept one is
// replaced only when both calls succeed.
OSErr useTemporaryDataRef(FileURL* self, std::uint32_t flags) {
  OwnedHandle url;
  ComponentResult result = DataHUseTemporaryDataRef(self->file, flags);
  if (result == noErr) result = DataHGetDataRefAsType(self->file, 'url ', url.out());
  if (result == noErr) self->url = std::move(url);
  return static_cast<OSErr>(result);
}
// `self->url` is left alone here, unlike in `renameFile`.
OSErr exchangeFiles(FileURL* self, Handle reference) {
  OwnedHandle other;
  const OSErr error = aliasOf(reference, &other);
  return error != noErr ? error : static_cast<OSErr>(DataHExchangeFiles(self->file, other));
}
// After renaming, the kept URL would still have the old name, so it is fetched anew.
OSErr renameFile(FileURL* self, Handle reference) {
  OwnedHandle other, url;
  const OSErr error = aliasOf(reference, &other);
  ComponentResult result = error != noErr ? error : DataHRenameFile(self->file, other);
  if (result == noErr) result = DataHGetDataRefAsType(self->file, 'url ', url.out());
  if (result == noErr) self->url = std::move(url);
  return static_cast<OSErr>(result);
}

// Hands a call on: behind its parameters the file data handler's instance takes the place of this one.
ComponentResult handOn(ComponentCallBlock* block, Word storage) {
  ComponentInstance file = storage.to<FileURL*>()->file;
  // The instance lies right behind the parameters, and `parameterBytes` does not count it: with 16
  // bytes of parameters it begins 16 bytes after the header. Selector and parameters stay as they
  // came, so the dispatcher calls the same operation on the other instance.
  std::memcpy(reinterpret_cast<char*>(block + 1) + block->parameterBytes, &file, sizeof file);
  return CallComponentDispatch(block);
}

// Calls that set, give, compare or resolve the reference have functions of their own, as do those
// that rename or exchange files. A call that changes which file is open must not go to `handOn`,
// or `FileURL::url` would fall behind.
constexpr ComponentOperation operations[] = {
    {openComponentSelector, receiveCall<open>},
    {closeComponentSelector, receiveCall<deleteStorage<FileURL>>},
    {DataHCanUseDataRefSelector, receiveCall<canUseDataRef>},
    {DataHSetDataRefSelector, receiveCall<setDataRef>},
    {DataHSetDataRefWithAnchorSelector, receiveCall<setDataRefWithAnchor>},
    {DataHGetDataRefSelector, receiveCall<getDataRef>},
    {DataHGetDataRefAsTypeSelector, receiveCall<getDataRefAsType>},
    {DataHCompareDataRefSelector, receiveCall<compareDataRef>},
    {DataHResolveDataRefSelector, receiveCall<resolveDataRef>},
    {DataHUseTemporaryDataRefSelector, receiveCall<useTemporaryDataRef>},
    {DataHRenameFileSelector, receiveCall<renameFile>},
    {DataHExchangeFilesSelector, receiveCall<exchangeFiles>},

    {KMGetComponentPropertySelector, handOn},
    {KMSetComponentPropertySelector, handOn},
    {DataHTaskSelector, handOn},
    {DataHGetDataSelector, handOn},
    {DataHPutDataSelector, handOn},
    {DataHAppend64Selector, handOn},
    {DataHScheduleDataSelector, handOn},
    {DataHScheduleData64Selector, handOn},
    {DataHReadAsyncSelector, handOn},
    {DataHWriteSelector, handOn},
    {DataHWrite64Selector, handOn},
    {DataHGetFileSizeSelector, handOn},
    {DataHGetFileSize64Selector, handOn},
    {DataHGetFileSizeAsyncSelector, handOn},
    {DataHGetAvailableFileSizeSelector, handOn},
    {DataHGetAvailableFileSize64Selector, handOn},
    {DataHSetFileSizeSelector, handOn},
    {DataHSetFileSize64Selector, handOn},
    {DataHOpenForReadSelector, handOn},
    {DataHCloseForReadSelector, handOn},
    {DataHOpenForWriteSelector, handOn},
    {DataHCloseForWriteSelector, handOn},
    {DataHFlushDataSelector, handOn},
    {DataHCreateFileSelector, handOn},
    {DataHCreateFileWithFlagsSelector, handOn},
    {DataHDeleteFileSelector, handOn},
    {DataHSetMovieUsageFlagsSelector, handOn},
    {DataHGetInfoFlagsSelector, handOn},
    {DataHGetFileNameSelector, handOn},
    {DataHGetFileNameMRStringSelector, handOn},
    {DataHGetHaldenOSFileTypeSelector, handOn},
    {DataHSetHaldenOSFileTypeSelector, handOn},
    {DataHSetTimeBaseSelector, handOn},
    {DataHSetTimeHintsSelector, handOn},
};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  // Static, since the caller gets a pointer to it that must outlast this call.
  static const ComponentRegistration component = {
      {'dhlr', 'url ', 'vlmr', componentIsThreadSafe}, 0x00010000, "File URL Data Handler", operations};
  *count = 1;
  return &component;
}
