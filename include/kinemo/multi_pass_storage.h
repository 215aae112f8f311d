// What a compressor remembers of each frame from one pass over a film to the next: data under a time and an
// index.
#pragma once

#include "host/files.h"
#include "host/mirel/data.h"

// A core object. One user at a time.
using ICMMultiPassStorageRef = struct ICMMultiPassStorage*;

enum ICMMultiPassStorageStep : std::uint32_t {
  firstTimeStamp = 1,
  previousTimeStamp = 2,
  nextTimeStamp = 3,
  lastTimeStamp = 4,
};

// A storage of one's own. All four procedures are needed.
struct ICMMultiPassStorageCallbacks {
  std::uint32_t version;  // 1
  void* storageRefCon;
  // Without data what is there goes.
  OSErr (*setDataAtTimeStamp)(void* refCon, std::int64_t time, std::int32_t index, MRDataRef data);
  OSErr (*getTimeStamp)(void* refCon, std::int64_t from, ICMMultiPassStorageStep step, std::int64_t* time);
  OSErr (*copyDataAtTimeStamp)(void* refCon, std::int64_t time, std::int32_t index, MRDataRef* data);
  OSErr (*release)(void* refCon);  // once, at the end
};

enum ICMMultiPassStorageFlags : std::uint32_t {
  keepsStorageFile = 1,
  opensOldStorageFile = 2,  // and goes on with what is in it
};

extern "C" {

MRTypeID ICMMultiPassStorageGetTypeID();
ICMMultiPassStorageRef ICMMultiPassStorageRetain(ICMMultiPassStorageRef storage);  // NULL is ignored
void ICMMultiPassStorageRelease(ICMMultiPassStorageRef storage);

OSErr ICMMultiPassStorageCreateWithCallbacks(MRAllocatorRef allocator,
                                             const ICMMultiPassStorageCallbacks* callbacks,
                                             ICMMultiPassStorageRef* storage);
// In a file, which goes with the storage unless a flag says otherwise. Without a folder it lies among the
// temporary files, without a name it has one of its own. dupFNErr: there is such a file; noStorageFile: it is
// no such storage, or damaged.
OSErr ICMMultiPassStorageCreateWithTemporaryFile(MRAllocatorRef allocator, const FSRef* folder,
                                                 MRStringRef name, std::uint32_t flags,
                                                 ICMMultiPassStorageRef* storage);

OSErr ICMMultiPassStorageSetDataAtTimeStamp(ICMMultiPassStorageRef storage, std::int64_t time,
                                            std::int32_t index, MRDataRef data);
// -1: no such time.
OSErr ICMMultiPassStorageGetTimeStamp(ICMMultiPassStorageRef storage, std::int64_t from,
                                      ICMMultiPassStorageStep step, std::int64_t* time);
// The caller releases the data, which is NULL when there is none.
OSErr ICMMultiPassStorageCopyDataAtTimeStamp(ICMMultiPassStorageRef storage, std::int64_t time,
                                             std::int32_t index, MRDataRef* data);

}  // extern "C"
