/*
 * Remembers which places stored films have named to programs, so that the naming can follow when a
 * program passes such a place on. noteWhoNamed() files a media's naming under the path its data
 * reference leads to, and again under the path of the file its data handler has open.
 * nameByProgram() looks the path up and gives the media what it finds. Both make their keys with
 * placeOf(), and one table under a mutex serves all threads.
 */
#include "moviefile/files/named_by_films.h"

#include <filesystem>
#include <string>
#include <system_error>
#include <unordered_map>
#include <utility>

#include "foundation/data_references.h"
#include "foundation/movies_error.h"
#include "host/drop_error.h"
#include "host/file_identity.h"
#include "host/files.h"
#include "host/handle_contents.h"
#include "host/lasting.h"
#include "host/memory.h"
#include "host/mutex.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/data_references.h"
#include "kinemo/media_data.h"
#include "kinemo/own_plug_ins/named_files.h"
#include "movie/records.h"
#include "moviefile/files/replaced_files.h"
#include "moviefile/open/other_formats.h"

namespace {

// A place where nothing can be found gives an empty identity, not an error.
FileIdentity fileAt(const std::string& place) {
  FSRef file;
  return FSPathMakeRef(place.c_str(), &file, nullptr) == noErr ? identityOf(file) : FileIdentity{};
}

class NamedFiles {
 public:
  void add(std::string place, const FileNaming& naming) {
    constexpr std::size_t most = 1 << 16;  // programs use a place soon, or never
    const FileIdentity file = fileAt(place);
    const Lock lock(mutex_);
    // Two generations bound the memory. When latest_ holds 65536 places it becomes earlier_, and
    // the former earlier_ is dropped, so the older places go together without any record of their
    // age.
    if (latest_.size() >= most) earlier_ = std::exchange(latest_, {});
    latest_.insert_or_assign(std::move(place), Named{naming, file});
  }
  FileNaming find(const std::string& place) {
    const FileIdentity file = fileAt(place);
    const Lock lock(mutex_);
    // The newer generation comes first: a place that was noted again has its current naming there
    // and perhaps an old one in earlier_.
    for (const auto* const places : {&latest_, &earlier_}) {
      const auto found = places->find(place);
      if (found == places->end()) continue;
      FileNaming naming = found->second.naming;
      if (file != found->second.file) naming.newFile = file;  // that a program has made there since
      return naming;
    }
    return {};
  }
  bool areNone() {
    const Lock lock(mutex_);
    return latest_.empty();
  }

 private:
  struct Named {
    FileNaming naming;
    FileIdentity file;
  };

  Mutex mutex_;
  std::unordered_map<std::string, Named> latest_ GUARDED_BY(mutex_), earlier_ GUARDED_BY(mutex_);
};
NamedFiles& namedFiles() {
  static Lasting<NamedFiles> files;
  return *files;
}

// A program can make another reference to the same file.
std::string placeOf(Handle dataRef, OSType type) {
  MoviesErrorScope steps;
  OwnedHandle path;
  const OSErr error = KMGetDataReferenceFullPath_priv(dataRef, type, posixPathStyle, path.out());
  steps.forget();
  // Without a path the bytes of the reference itself are the key, so the same reference is still
  // found again.
  if (error != noErr) return std::string(bytesIn(dataRef));
  std::error_code unknown;
  const std::filesystem::path place = std::filesystem::weakly_canonical(bytesIn(path), unknown);
  return unknown ? std::string(bytesIn(path)) : place.string();
}

}  // namespace

void noteWhoNamed(Media media, std::int16_t index) {
  FileNaming naming;
  OwnedHandle dataRef;
  OSType type = 0;
  const ComponentInstance handler = (*media)->handler;
  MediaGetPrivateInfo(handler, mediaFileNaming, index, &naming);
  if (!naming.isByFilm || MediaGetDataRefBlob(handler, index, dataRef.out(), &type, nullptr) != noErr) return;
  withoutExceptions([&] {
    namedFiles().add(placeOf(dataRef, type), naming);
    // What is read may lie elsewhere: an alias can lead there from the film alone.
    ComponentInstance data = nullptr;
    FSRef file;
    char path[4096];
    if (MediaGetDataHandler(handler, index, &data) != noErr || !findOpenFileOf(data, &file) ||
        FSRefMakePath(&file, path, sizeof path) != noErr)
      return;
    if (checkIsForMedia(media, index, data) == noErr) naming.newFile = identityOf(file);
    namedFiles().add(path, naming);
  });
}

void nameByProgram(ComponentInstance media, std::int16_t index) {
  FileNaming naming;
  OwnedHandle dataRef;
  OSType type = 0;
  if (!namedFiles().areNone() && MediaGetDataRefBlob(media, index, dataRef.out(), &type, nullptr) == noErr)
    withoutExceptions([&] { naming = namedFiles().find(placeOf(dataRef, type)); });
  // This is done also when nothing was found: the media then gets a default naming.
  MediaSetPrivateInfo(media, mediaFileNaming, index, &naming);
}
