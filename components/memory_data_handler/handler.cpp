// The data handler for data in memory: data references of type 'hndl'.
#include <algorithm>
#include <map>
#include <memory>
#include <set>

#include "host/given_bytes.h"
#include "host/lasting.h"
#include "host/mirel/mirel.h"
#include "host/mutex.h"
#include "host/text.h"
#include "kinemo/calls/standard.h"
#include "kinemo/data_handlers.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/data_sources.h"
#include "reference.h"
#include "shared/media_data.h"
#include "shared/storage.h"
#include "shared/transfers.h"

namespace {

// How many data handlers read shared memory. References to what none of them reads any more may still lie somewhere, so
// its handle stays, without the data.
struct Readers {
  Mutex mutex;
  // An entry stays after its count has gone back to 0, so the same handle can be counted again
  // later.
  std::map<Handle, int> counts GUARDED_BY(mutex);
  std::set<Handle> stay GUARDED_BY(mutex);  // in spite of that
};
Lasting<Readers> readers;

// One reader's share in a handle. It counts for as long as the object lives, and the last one to
// go empties the handle unless that is to stay.
class SharedMemory {
 public:
  explicit SharedMemory(Handle data) : data_(data) {
    const Lock lock(readers->mutex);
    ++readers->counts[data_];
  }
  ~SharedMemory() {
    const Lock lock(readers->mutex);
    // With two readers, the first to go brings the count to 1 and nothing happens; the second
    // brings it to 0. The lock is held while the handle is emptied, so no new reader can be
    // counted in between.
    if (--readers->counts[data_] == 0 && !readers->stay.contains(data_)) QRMemEmptyHandle(data_);
  }
  // Nothing takes a handle out of this set again, so the wish holds for later readers of it too.
  void stay() {
    const Lock lock(readers->mutex);
    readers->stay.insert(data_);
  }
  // A copy would be counted down without ever having been counted up.
  SharedMemory(const SharedMemory&) = delete;
  SharedMemory& operator=(const SharedMemory&) = delete;

 private:
  const Handle data_;
};

// The state of one data handler. It owns its copy of the reference, but not the handle with the
// data that this leads to.
class DataInMemory {
 public:
  OSErr setReference(Handle reference) {
    const Handle data = HandleReference(reference).data();
    if (!data) return paramErr;
    // The new share is taken while the old one still exists. If the same handle is set again, its
    // count goes from 1 to 2 and back to 1; by way of 0 the data would be lost.
    auto shared = HandleReference(reference).isShared() ? std::make_unique<SharedMemory>(data) : nullptr;
    Handle copy = reference;
    // The copy is made before any member changes, so when it fails the former reference stays in
    // use.
    if (const OSErr error = QRMemHandToHand(&copy); error != noErr) return error;
    reference_.reset(copy);
    data_ = data;
    // The old share is now in the local variable and ends with this call.
    shared_.swap(shared);
    const std::string_view typeAtom = HandleReference(copy).atom('ftyp');
    Big<OSType> type = 0;
    // A shorter atom fills only the first bytes, and without one the type stays 0.
    typeAtom.copy(reinterpret_cast<char*>(&type), sizeof type);
    fileType = type;
    return noErr;
  }
  Handle reference() const { return reference_; }
  Handle data() const { return data_; }
  // What a client has put there stays for as long as he wants anyway.
  void stay() {
    if (shared_) shared_->stay();
  }

  OSErr getSize(std::int64_t* size) {
    OSErr error = noErr;
    *size = QRMemGetHandleSize(data_, &error);
    return error;
  }
  OSErr setSize(std::int64_t size) {
    // A size that the platform's Size can't hold is refused before the cast could cut it.
    return size <= INTPTR_MAX ? QRMemSetHandleSize(data_, static_cast<Size>(size)) : memFullErr;
  }

  OSErr read(std::int64_t offset, void* bytes, Size count) {
    std::int64_t size = 0;
    if (const OSErr error = getSize(&size); error != noErr) return error;
    // Of 100 bytes, a request for 20 from 90 on gets the last 10 and eofErr. From 100 on it gets
    // none, and no address behind the end is touched.
    const std::int64_t there = std::clamp<std::int64_t>(size - offset, 0, count);
    if (there > 0) std::memcpy(bytes, *data_ + offset, static_cast<std::size_t>(there));
    return there == count ? noErr : eofErr;
  }

  OSErr write(std::int64_t offset, const void* bytes, Size count) {
    std::int64_t size = 0;
    OSErr error = getSize(&size);
    // The bytes may lie in this very handle, whose block can move when it grows. So this is set up
    // before the change of size and asked for them afterwards.
    const GivenBytes given(data_, bytes, count);
    if (error == noErr && offset + count > size) {
      error = setSize(offset + count);
      // A gap before the new bytes is filled with zeros: in a handle of 10 bytes, 4 bytes written
      // at 16 make it 20 long, with 10 to 15 cleared.
      if (error == noErr && offset > size)
        std::memset(*data_ + size, 0, static_cast<std::size_t>(offset - size));
    }
    if (error == noErr && count > 0)
      std::memcpy(*data_ + offset, given.get(), static_cast<std::size_t>(count));
    return error;
  }

  // Keeps what is in the handle a row of atoms, as it is in a file.
  OSErr append(const void* bytes, Size count, std::int64_t* offset) {
    std::int64_t end = 0;
    OSErr error = getSize(&end);
    if (error == noErr && needsMediaAtom) {
      // An empty handle gets the start of a new file; one with contents gets just another media
      // data atom behind them.
      const void* atoms = end == 0 ? static_cast<const void*>(&newFileData) : mediaDataAtom;
      const Size length = end == 0 ? sizeof newFileData : sizeof mediaDataAtom;
      error = write(end, atoms, length);
      end += length;
    }
    if (error == noErr) error = write(end, bytes, count);
    if (error != noErr) return error;
    // Cleared only when the bytes are in place too. After a failure the next call still puts an
    // atom first.
    needsMediaAtom = false;
    *offset = end;
    return noErr;
  }

  Requests requests;
  OSType fileType = 0;
  // While this is set, the next append begins an atom of its own. Appending clears it; emptying
  // the handle or a written movie sets it again.
  bool needsMediaAtom = true;

 private:
  OwnedHandle reference_;
  Handle data_ = nullptr;  // the client's own, or shared
  // NULL for memory that isn't shared, which is never emptied when a handler closes.
  std::unique_ptr<SharedMemory> shared_;
};

// The answer depends only on whether the reference leads to a handle that exists; its name and
// further atoms play no part.
OSErr canUseDataRef(DataInMemory*, Handle reference, std::uint32_t* abilities) {
  if (!abilities || !HandleReference(reference).data()) return paramErr;
  *abilities =
      dataRefCanRead | dataRefReadsBest | dataRefCanWrite | dataRefWritesBest | dataRefCanWriteStream;
  return noErr;
}
OSErr setDataRef(DataInMemory* memory, Handle reference) { return memory->setReference(reference); }
OSErr setDataRefWithAnchor(DataInMemory* memory, Handle, OSType type, Handle reference) {
  return type == 'hndl' ? memory->setReference(reference) : unresolvedDataRef;
}
OSErr getDataRefAsType(DataInMemory* memory, OSType type, Handle* reference) {
  if (!reference || type != 'hndl') return paramErr;
  if (!memory->reference()) return invalidDataRef;
  // QRMemHandToHand replaces the handle it is given by a new one, so it gets a variable of its
  // own. The caller receives that copy and never the handler's own reference.
  Handle copy = memory->reference();
  const OSErr error = QRMemHandToHand(&copy);
  if (error == noErr) *reference = copy;
  return error;
}
OSErr getDataRef(DataInMemory* memory, Handle* reference) {
  return getDataRefAsType(memory, 'hndl', reference);
}
// What counts is the handle with the data: references to one handle are the same even if their
// names differ. Before a reference is set, nothing is.
OSErr compareDataRef(DataInMemory* memory, Handle other, bool* isSame) {
  if (!isSame) return paramErr;
  *isSame = memory->data() && HandleReference(other).data() == memory->data();
  return noErr;
}
OSErr resolveDataRef(DataInMemory*, Handle reference, bool* isChanged, bool) {
  if (isChanged) *isChanged = false;
  return HandleReference(reference).data() ? noErr : unresolvedDataRef;
}

// There is nothing to open, and creating and deleting only empties the handle.
OSErr openOrClose(DataInMemory* memory) { return memory->data() ? noErr : invalidDataRef; }
// The handle itself stays valid, as the references to it need it. What is appended next starts a
// new file.
OSErr deleteFile(DataInMemory* memory) {
  memory->needsMediaAtom = true;
  return memory->setSize(0);
}
// Without `replace`, what is there stays and is no error; later data is appended behind it.
OSErr createFile(DataInMemory* memory, Word, bool replace) { return replace ? deleteFile(memory) : noErr; }
OSErr createFileWithFlags(DataInMemory* memory, Word, bool replace, Word) {
  return createFile(memory, {}, replace);
}

OSErr setMovieUsageFlags(DataInMemory* memory, std::uint32_t flags) {
  constexpr std::uint32_t movieWasWritten = 1;
  // The movie now lies behind the last media data, so further samples can't go on in that atom.
  if (flags & movieWasWritten) memory->needsMediaAtom = true;
  return noErr;
}
OSErr getInfoFlags(DataInMemory*, std::uint32_t* flags) {
  if (!flags) return paramErr;
  *flags = dataIsAllThere;
  return noErr;
}

OSErr giveText(std::string_view text, unsigned char* out) {
  if (!out) return paramErr;
  // The text brings its length byte along. This one is for a text without any, which leaves a
  // string of length 0.
  out[0] = 0;
  text.copy(reinterpret_cast<char*>(out), text.size());
  return noErr;
}
OSErr getFileName(DataInMemory* memory, unsigned char* name) {
  return giveText(HandleReference(memory->reference()).name(), name);
}
OSErr getFileNameString(DataInMemory* memory, MRStringRef* name) {
  Str255 text;
  if (!name) return paramErr;
  // This can't fail, since `text` is never NULL. A missing name gives an empty string.
  getFileName(memory, text);
  *name = MRStringCreateWithPString(nullptr, text, GetApplicationTextEncoding());
  return *name ? noErr : memFullErr;
}
OSErr getMIMEType(DataInMemory* memory, unsigned char* type) {
  const std::string_view text = HandleReference(memory->reference()).atom('mime');
  // The text has to hold its length byte and all that this promises: in an atom of 10 bytes a
  // length of 9 is whole, one of 10 is not and gives an empty string. Bytes behind it are cut off.
  const bool isWhole = !text.empty() && static_cast<unsigned char>(text[0]) < text.size();
  return giveText(isWhole ? text.substr(0, 1 + static_cast<unsigned char>(text[0])) : "", type);
}
OSErr getFileType(DataInMemory* memory, OSType* type) {
  if (!type) return paramErr;
  *type = memory->fileType;
  return noErr;
}
// Kept only in this handler. The reference isn't changed, and setting one replaces the type with
// its own.
OSErr setFileType(DataInMemory* memory, OSType type) {
  memory->fileType = type;
  return noErr;
}

// Zero is accepted but takes nothing back. For memory that isn't shared there is nothing to do.
OSErr setProperty(DataInMemory* memory, OSType propertyClass, OSType property, Size size,
                  const std::uint8_t* value) {
  if (propertyClass != 'dhlr' || property != dataHandlerStays) return noSuchProperty;
  if (!value || size != sizeof *value) return paramErr;
  if (*value) memory->stay();
  return noErr;
}

constexpr std::array ownOperations = {
    ComponentOperation{openComponentSelector, receiveCall<makeStorage<DataInMemory>>},
    ComponentOperation{closeComponentSelector, receiveCall<deleteStorage<DataInMemory>>},
    ComponentOperation{KMSetComponentPropertySelector, receiveCall<setProperty>},
    ComponentOperation{DataHCanUseDataRefSelector, receiveCall<canUseDataRef>},
    ComponentOperation{DataHSetDataRefSelector, receiveCall<setDataRef>},
    ComponentOperation{DataHSetDataRefWithAnchorSelector, receiveCall<setDataRefWithAnchor>},
    ComponentOperation{DataHGetDataRefSelector, receiveCall<getDataRef>},
    ComponentOperation{DataHGetDataRefAsTypeSelector, receiveCall<getDataRefAsType>},
    ComponentOperation{DataHCompareDataRefSelector, receiveCall<compareDataRef>},
    ComponentOperation{DataHResolveDataRefSelector, receiveCall<resolveDataRef>},
    ComponentOperation{DataHOpenForReadSelector, receiveCall<openOrClose>},
    ComponentOperation{DataHCloseForReadSelector, receiveCall<openOrClose>},
    ComponentOperation{DataHOpenForWriteSelector, receiveCall<openOrClose>},
    ComponentOperation{DataHCloseForWriteSelector, receiveCall<openOrClose>},
    ComponentOperation{DataHCreateFileSelector, receiveCall<createFile>},
    ComponentOperation{DataHCreateFileWithFlagsSelector, receiveCall<createFileWithFlags>},
    ComponentOperation{DataHDeleteFileSelector, receiveCall<deleteFile>},
    ComponentOperation{DataHSetMovieUsageFlagsSelector, receiveCall<setMovieUsageFlags>},
    ComponentOperation{DataHGetInfoFlagsSelector, receiveCall<getInfoFlags>},
    ComponentOperation{DataHGetFileNameSelector, receiveCall<getFileName>},
    ComponentOperation{DataHGetFileNameMRStringSelector, receiveCall<getFileNameString>},
    ComponentOperation{DataHGetMIMETypeSelector, receiveCall<getMIMEType>},
    ComponentOperation{DataHGetHaldenOSFileTypeSelector, receiveCall<getFileType>},
    ComponentOperation{DataHSetHaldenOSFileTypeSelector, receiveCall<setFileType>},
};
constexpr auto operations = joined(ownOperations, Transfers<DataInMemory>::operations, acceptedOperations);

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  // Static, because the caller gets a pointer to it.
  static const ComponentRegistration component = {
      {'dhlr', 'hndl', 'vlmr', componentIsThreadSafe}, 0x00010000, "Memory Data Handler", operations};
  *count = 1;
  return &component;
}
