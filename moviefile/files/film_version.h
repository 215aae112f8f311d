// Which movie a file had when a movie was opened or saved there last. To save it over another one would take
// from the film what somebody else has put into it meanwhile.
#pragma once

#include "host/file_identity.h"
#include "host/files.h"
#include "moviefile/files/storage.h"

struct FilmVersion {
  // Of the file that the storage writes to; nothing is known of what is no file.
  explicit FilmVersion(MovieStorage& storage);
  explicit FilmVersion(const FSRef& newFile);
  // Takes this movie, or else the one that is found there: the first, or that of the first resource.
  void read(MovieStorage& storage, const FileAtom& movie);
  void read(Handle resource);
  void read(MovieStorage& storage);

  FSRef file{};
  FileIdentity identity;
  std::uint64_t contents = 0;     // 0: not known
  std::int64_t lastFragment = 0;  // where the last one behind the movie begins; 0: there are none
  std::int64_t end = 0;           // of the file; 0: not known
  bool isUncertain = false;       // there was no memory to find out what is there
  bool isFirst = true;            // the movie that opens; a file may have others as resources
};

// The movie is from now on that one. When it is not known which file that is, it may be saved over any other.
void rememberVersion(Movie movie, const FilmVersion& version);

// The movie is gone.
void forgetVersions(Movie movie);

// Whether this is what the movie itself has put there.
bool isOwnVersion(Movie movie, const FilmVersion& version);

// Whether the movie was opened from this very file or saved there last, whatever others have put into it
// since.
bool isKnownFile(Movie movie, const FSRef& file);
// Whether another file has taken the place of one that the movie was opened from, saved in or made for. The storage
// reads what is there now.
bool wasFileReplaced(Movie movie, const FSRef& file, MovieStorage& storage);
// Whether another movie of this process was, or the file was made for one, which may be recorded there.
bool isFileOfAnother(Movie movie, const FSRef& file);

// Whether another program has cut off the film that the movie knows, and data of the movie with it.
bool hasLostData(Movie movie, MovieStorage& storage);

// A film that grows stays the same for a movie that has followed it.
// permErr when the film is not what the movie knows, or when somebody still records, copies or downloads it; fnfErr
// when another file has taken its place; eofErr when data of the movie was cut off. A film of which the movie knows
// nothing may be replaced.
[[nodiscard]] OSErr checkVersion(Movie movie, MovieStorage& storage);
