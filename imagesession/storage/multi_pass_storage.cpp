/*
 * Gives multi-pass storages their public calls. A storage is a reference-counted object that holds
 * nothing but a table of callbacks; the calls that set, find and copy check their pointers and
 * then go through that table with its storageRefCon. A client may bring a table of its own. For a
 * storage in a temporary file the table is a copy of fileCallbacks, which lead to a StorageFile.
 * That object belongs to the storage once creation has succeeded, and the release callback deletes
 * it when the storage is finalized.
 */
#include "kinemo/multi_pass_storage.h"

#include <unistd.h>

#include <memory>
#include <string>

#include "host/errors.h"
#include "host/mirel/owned.h"
#include "host/mirel/runtime.h"
#include "host/mirel/string.h"
#include "imagesession/storage/storage_file.h"

struct ICMMultiPassStorage : MRObject {
  ICMMultiPassStorageCallbacks callbacks;
};

namespace {

StorageFile& fileOf(void* refCon) { return *static_cast<StorageFile*>(refCon); }

// The table that storages in files start from: version 1, and a storageRefCon that stays null here
// and is filled in a copy for each storage. Of the three calls for data only set can make the
// vector of pieces grow, which may throw, so it alone is wrapped.
constexpr ICMMultiPassStorageCallbacks fileCallbacks{
    1,
    nullptr,
    [](void* file, std::int64_t time, std::int32_t index, MRDataRef data) -> OSErr {
      return withoutExceptions([&] { return fileOf(file).set(time, index, data); });
    },
    [](void* file, std::int64_t from, ICMMultiPassStorageStep step, std::int64_t* time) -> OSErr {
      return fileOf(file).find(from, step, time);
    },
    [](void* file, std::int64_t time, std::int32_t index, MRDataRef* data) -> OSErr {
      return fileOf(file).copy(time, index, data);
    },
    [](void* file) -> OSErr {
      // This is what finishes the file: the destructor of StorageFile writes the index or removes
      // the file. It has no way to report an error, hence noErr.
      delete &fileOf(file);
      return noErr;
    }};

MRStringRef copyDebugDescription(MRTypeRef object) {
  const auto& storage = *static_cast<const ICMMultiPassStorage*>(object);
  const ICMMultiPassStorageCallbacks& callbacks = storage.callbacks;
  const auto address = [](auto procedure) { return reinterpret_cast<const void*>(procedure); };
  // The release callback tells the two kinds apart. A table that has this one was copied from
  // fileCallbacks, and only then may storageRefCon be taken for a StorageFile.
  const Owned<MRStringRef> contents(
      callbacks.release == fileCallbacks.release
          ? fileOf(callbacks.storageRefCon).copyDescription()
          : MRStringCreateWithFormat(
                nullptr, nullptr,
                MRLiteral("custom; storageRefCon:%p, setDataAtTimeStampCallback:%p, getTimeStampCallback:%p, "
                          "copyDataAtTimeStampCallback:%p, releaseCallback:%p"),
                callbacks.storageRefCon, address(callbacks.setDataAtTimeStamp),
                address(callbacks.getTimeStamp), address(callbacks.copyDataAtTimeStamp),
                address(callbacks.release)));
  return MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("<ICMMultiPassStorage %p [%p]>{%@}"), object,
                                  static_cast<const void*>(MRGetAllocator(object)), contents.get());
}

constexpr MRRuntimeClass storageClass{
    .name = "ICMMultiPassStorage",
    .finalize =
        [](void* object) {
          const auto& callbacks = static_cast<ICMMultiPassStorage*>(object)->callbacks;
          // A client's table may come without a release callback; its storageRefCon is then left
          // alone.
          if (callbacks.release) callbacks.release(callbacks.storageRefCon);
        },
    .copyFormattingDescription = [](MRTypeRef,
                                    MRDictionaryRef) { return MRRetain(MRLiteral("[ICMMultiPassStorage]")); },
    .copyDebugDescription = copyDebugDescription};

constexpr std::size_t longestName = 255;

// Empty when the name cannot be one.
std::u16string unitsOf(MRStringRef name) {
  const auto length = static_cast<std::size_t>(name ? MRStringGetLength(name) : 0);
  // A name that is too long is turned down, not cut: 256 units give an empty string, for which
  // makeNamed returns paramErr.
  std::u16string units(length <= longestName ? length : 0, u'\0');
  MRStringGetCharacters(name, {0, static_cast<MRIndex>(units.size())},
                        reinterpret_cast<UniChar*>(units.data()));
  return units;
}

// The process number and the address of the StorageFile keep apart storages that exist at the same
// time, and the attempt gets past files that already bear such a name. Only dupFNErr leads to
// another attempt. The same StorageFile can be used again for it, since make changes nothing in it
// before the file has been created.
OSErr makeUnnamed(StorageFile& file, const FSRef& folder) {
  for (int attempt = 1; attempt <= 100; ++attempt) {
    const Owned<MRStringRef> name(MRStringCreateWithFormat(
        nullptr, nullptr, MRLiteral("ICMMultiPassStorage-%lx-%lx-%x"), static_cast<unsigned long>(getpid()),
        static_cast<unsigned long>(reinterpret_cast<std::uintptr_t>(&file)), static_cast<unsigned>(attempt)));
    if (!name) return memFullErr;
    const OSErr error = file.make(folder, unitsOf(name));
    if (error != dupFNErr) return error;
  }
  return paramErr;
}

OSErr makeNamed(StorageFile& file, const FSRef& folder, MRStringRef name, bool mayBeOld) {
  const std::u16string units = unitsOf(name);
  if (units.empty()) return paramErr;
  const OSErr error = file.make(folder, units);
  // Without mayBeOld a name that is taken gives dupFNErr. With it, a file that proves to be no
  // storage gives the error of open and stays as it is.
  return error == dupFNErr && mayBeOld ? file.open(folder, units) : error;
}

}  // namespace

MRTypeID ICMMultiPassStorageGetTypeID() {
  static const MRTypeID type = MRRuntimeRegisterClass(&storageClass);
  return type;
}
ICMMultiPassStorageRef ICMMultiPassStorageRetain(ICMMultiPassStorageRef storage) { return MRRetain(storage); }
void ICMMultiPassStorageRelease(ICMMultiPassStorageRef storage) { MRRelease(storage); }

OSErr ICMMultiPassStorageCreateWithCallbacks(MRAllocatorRef allocator,
                                             const ICMMultiPassStorageCallbacks* callbacks,
                                             ICMMultiPassStorageRef* storage) {
  // When this call fails, no release callback runs, so storageRefCon still belongs to the caller.
  // ICMMultiPassStorageCreateWithTemporaryFile counts on that.
  if (!storage || !callbacks || callbacks->version != 1) return paramErr;
  *storage = createInstance<ICMMultiPassStorage>(allocator, ICMMultiPassStorageGetTypeID());
  if (!*storage) return memFullErr;
  (*storage)->callbacks = *callbacks;
  return noErr;
}

OSErr ICMMultiPassStorageCreateWithTemporaryFile(MRAllocatorRef allocator, const FSRef* folder,
                                                 MRStringRef name, std::uint32_t flags,
                                                 ICMMultiPassStorageRef* storage) {
  return withoutExceptions([&]() -> OSErr {
    if (!storage) return paramErr;
    *storage = nullptr;
    FSRef temporary;
    if (!folder) {
      if (const OSErr error = FSFindFolder(userDomain, 'temp', true, &temporary)) return error;
      folder = &temporary;
    }
    // Until the storage takes it over, every return runs the destructor of StorageFile, which also
    // deletes a file that make has created but could not finish.
    auto file = std::make_unique<StorageFile>(allocator, flags & keepsStorageFile);
    OSErr error =
        name ? makeNamed(*file, *folder, name, flags & opensOldStorageFile) : makeUnnamed(*file, *folder);
    if (error != noErr) return error;
    ICMMultiPassStorageCallbacks callbacks = fileCallbacks;
    callbacks.storageRefCon = file.get();
    error = ICMMultiPassStorageCreateWithCallbacks(allocator, &callbacks, storage);
    // From now on the storage deletes the StorageFile through its release callback; if the pointer
    // kept it as well, it would be deleted twice.
    if (error == noErr) file.release();
    return error;
  });
}

OSErr ICMMultiPassStorageSetDataAtTimeStamp(ICMMultiPassStorageRef storage, std::int64_t time,
                                            std::int32_t index, MRDataRef data) {
  // The data is not checked here. For a storage in a file, NULL is a valid request: it removes the
  // piece.
  if (!storage) return paramErr;
  return storage->callbacks.setDataAtTimeStamp(storage->callbacks.storageRefCon, time, index, data);
}
OSErr ICMMultiPassStorageGetTimeStamp(ICMMultiPassStorageRef storage, std::int64_t from,
                                      ICMMultiPassStorageStep step, std::int64_t* time) {
  if (!storage || !time) return paramErr;
  return storage->callbacks.getTimeStamp(storage->callbacks.storageRefCon, from, step, time);
}
OSErr ICMMultiPassStorageCopyDataAtTimeStamp(ICMMultiPassStorageRef storage, std::int64_t time,
                                             std::int32_t index, MRDataRef* data) {
  if (!storage || !data) return paramErr;
  return storage->callbacks.copyDataAtTimeStamp(storage->callbacks.storageRefCon, time, index, data);
}
