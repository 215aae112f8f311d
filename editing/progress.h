// Telling a movie's client how far a long operation is. The calls that clients have too are described in
// kinemo/progress.h.
#pragma once

#include "kinemo/callbacks.h"
#include "kinemo/progress.h"
#include "movie/in_use.h"
#include "movie/records.h"

void SetMovieProgressProc_priv(Movie movie, MovieProgressUPP procedure, Word refCon);
void GetMovieProgressProc_priv(Movie movie, MovieProgressUPP* procedure, Word* refCon);
[[nodiscard]] OSErr CallKMProgressProc_priv(Movie movie, std::int64_t amount);

// Between these two the progress of an operation is reported; `amount` is what there is to do, in bytes.
// paramErr when the movie is in the middle of another operation, which goes on.
[[nodiscard]] OSErr InitProgressProc_priv(Movie movie, ProgressOperation operation, std::int64_t amount);
void CloseProgressProc_priv(Movie movie);

// Reports for as long as it lives, when somebody wants to hear of it and the movie is not part of a larger
// operation. Only then it asks how much there is to do.
class ProgressRun {
 public:
  template <typename SizeOf>
  ProgressRun(Movie movie, ProgressOperation operation, SizeOf sizeOf) : movie_(movie), inUse_(movie) {
    if (!(*movie)->progress.procedure || (*movie)->progress.operation) return;
    std::int64_t size = 0;
    sizeOf(&size);
    isOpen_ = InitProgressProc_priv(movie, operation, size) == noErr;
  }
  ~ProgressRun() {
    if (isOpen_) CloseProgressProc_priv(movie_);
  }
  ProgressRun(const ProgressRun&) = delete;
  ProgressRun& operator=(const ProgressRun&) = delete;

 private:
  const Movie movie_;
  const MovieInUse inUse_;
  bool isOpen_ = false;
};

// For importers and exporters, which report by themselves: a progress procedure whose reference constant is
// the address of such a record.
struct FileProgress {
  MovieProgressUPP procedure;
  Word refCon;
  ComponentInstance component;  // 0 at first
  // The one that is told of, also where a copy of it is at work. When it is gone nobody is told any more. NULL: the
  // caller is told to the end.
  Movie client;
};
[[nodiscard]] OSErr convertFileProgress(Movie movie, std::int16_t message, std::int16_t operation, Fixed done,
                                        Word fileProgress);

// Lets a movie, which may be a copy of the client's, report to this procedure for as long as this lives.
class MovieProgressFor {
 public:
  MovieProgressFor(Movie movie, Movie client, MovieProgressUPP procedure, Word refCon);
  ~MovieProgressFor();
  MovieProgressFor(const MovieProgressFor&) = delete;
  MovieProgressFor& operator=(const MovieProgressFor&) = delete;

 private:
  const Movie movie_;
  MovieProgressUPP own_ = nullptr;
  Word ownRefCon_;
  FileProgress progress_;
};

// Lets an importer or exporter report to a client for as long as this lives. `set` is the component's call.
class ComponentProgress {
 public:
  using Set = ComponentResult (*)(ComponentInstance component, Word procedure, Word refCon);
  ComponentProgress(Set set, ComponentInstance component, Movie client, MovieProgressUPP procedure,
                    Word refCon)
      : set_(set), component_(component), progress_{procedure, refCon, nullptr, client} {
    set_(component_, convertFileProgress, &progress_);
  }
  // The component may be the client's, who goes on with it.
  ~ComponentProgress() {
    set_(component_, nullptr, nullptr);
    if (progress_.component) CloseComponent(progress_.component);
  }
  ComponentProgress(const ComponentProgress&) = delete;
  ComponentProgress& operator=(const ComponentProgress&) = delete;

 private:
  const Set set_;
  const ComponentInstance component_;
  FileProgress progress_;
};
