// Movies that are opened, saved and flattened.
#include <fcntl.h>
#include <malloc.h>
#include <sys/ptrace.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstring>
#include <future>
#include <utility>
#include <vector>

#include "benchmarks/comparison/comparison.h"
#include "benchmarks/comparison/film.h"

namespace {

// In the current folder, since a folder for temporary files may lie in memory.
constexpr const char* path = "comparison.mov";
constexpr const char* copyPath = "comparison copy.mov";

double sizeOf(const char* file) {
  struct stat status {};
  stat(file, &status);
  return static_cast<double>(status.st_size);
}

// Samples of changing size and duration, so that each has entries of its own in the tables. They share some data: a film
// whose file ends before its samples counts as cut off, and is not saved.
void describeSamples(const Film& film, int count) {
  const OwnedHandle description(plainDescription('gnrc'));
  // Real data are written on the first call alone. The references below reach at most to 1000 +
  // 106 = 1106, so 2000 bytes are enough for any number of them.
  if (GetMediaSampleCount(film.media) == 0) {
    BeginMediaEdits(film.media);
    film.add(std::string(2000, 'x'), 10, description);
    EndMediaEdits(film.media);
  }
  std::vector<SampleRefRecord> samples(static_cast<std::size_t>(count));
  // Neighbours differ in both values, so they cannot share an entry: sample 0 has 100 bytes and
  // lasts 10, sample 1 has 101 and lasts 11, sample 7 has 100 again but lasts 11.
  for (int i = 0; i < count; ++i) {
    SampleRefRecord& sample = samples[static_cast<std::size_t>(i)];
    sample.dataOffset = i % 2 * 1000;
    sample.dataSize = static_cast<std::uint32_t>(100 + i % 7);
    sample.durationPerSample = 10 + i % 2;
    sample.numberOfSamples = 1;
  }
  AddMediaSampleReferences64(film.media, reinterpret_cast<SampleDescriptionHandle>(Handle{description}),
                             count, samples.data(), nullptr);
}

// --- Saving

// The file after a hundred saves of a movie that grows meanwhile.
double sizeAfterSaves(int samples) {
  const Film film('gnrc', path);
  std::int16_t id = movieInDataForkResID;
  AddMovieResource(film.movie, film.fork, &id, nullptr);
  for (int i = 0; i < 100; ++i) {
    // With 100,000 samples each round adds 1,000. If old movies stayed in the file, it would hold
    // 1,000 + 2,000 and so on up to 100,000, together 5,050,000 entries, about 50 times what one
    // save needs; the limit of 2 would show that.
    describeSamples(film, samples / 100);
    UpdateMovieResource(film.movie, film.fork, id, nullptr);
  }
  return sizeOf(path);
}
double sizeAfterOneSave(int samples) {
  const Film film('gnrc', path);
  // Rounded down to hundreds, as the rounds of sizeAfterSaves do: 250 samples become 200 in both.
  describeSamples(film, samples / 100 * 100);
  AddMovieResource(film.movie, film.fork, nullptr, nullptr);
  return sizeOf(path);
}
const Comparison saves("bytes after 100 saves, by samples", 100000, 2, sizeAfterSaves, sizeAfterOneSave);

// The same while media data are recorded between the saves.
void record(const Film& film, int samples) {
  const OwnedHandle description(plainDescription('gnrc'));
  BeginMediaEdits(film.media);
  for (int i = 0; i < samples; ++i) {
    film.add(std::string(static_cast<std::size_t>(50 + i % 7), 'x'), 10 + i % 2, description);
  }
  EndMediaEdits(film.media);
}
double sizeAfterRecording(int samples) {
  const Film film('gnrc', path);
  std::int16_t id = movieInDataForkResID;
  AddMovieResource(film.movie, film.fork, &id, nullptr);
  for (int i = 0; i < 100; ++i) {
    record(film, samples / 100);
    UpdateMovieResource(film.movie, film.fork, id, nullptr);
  }
  return sizeOf(path);
}
double sizeOfRecorded(int samples) {
  const Film film('gnrc', path);
  record(film, samples / 100 * 100);
  AddMovieResource(film.movie, film.fork, nullptr, nullptr);
  return sizeOf(path);
}
const Comparison recording("the same with data between them", 50000, 2, sizeAfterRecording, sizeOfRecorded);

// --- Opening

class StoredFilm {
 public:
  explicit StoredFilm(int samples) : film_('gnrc', path) {
    // The samples must be there before play, which inserts the duration that the media have at
    // that moment, and both must come before the movie is stored.
    describeSamples(film_, samples);
    film_.play();
    AddMovieResource(film_.movie, film_.fork, nullptr, nullptr);
    KMNewDataReferenceFromFSSpec(&film_.file, 0, reference_.out(), &type_);
  }
  Movie open() const {
    Movie movie = nullptr;
    NewMovieFromDataRef(&movie, newMovieActive, nullptr, reference_, type_);
    return movie;
  }

 private:
  // Keeps the file in place: its destructor deletes it, so open works as long as this object
  // lives.
  Film film_;
  OwnedHandle reference_;
  OSType type_ = 0;
};

double openMovie(int samples) {
  const StoredFilm film(samples);
  return costOf([&] { DisposeMovie(film.open()); });
}
// To read the bytes alone would measure the machine's memory, which others use too.
double readNumbers(int samples) {
  const StoredFilm film(samples);
  return costOf([] {
    const int file = open(path, O_RDONLY);
    std::vector<Big<std::uint32_t>> numbers(static_cast<std::size_t>(sizeOf(path)) / 4);
    use(read(file, numbers.data(), 4 * numbers.size()));
    close(file);
    std::uint32_t different = 0, last = 0;
    // Counts the numbers that differ from the one before, with 0 before the first: 5, 5, 7 gives
    // 2.
    for (const std::uint32_t number : numbers) different += number != std::exchange(last, number);
    use(different);
  });
}
const Comparison opening("opening a movie, by samples", 1000000, 30, openMovie, readNumbers);
const Comparison openingSmall("opening a small movie", 10, 40, openMovie, readNumbers);

// The system calls that a procedure makes, together with those that stop the process before and behind it.
template <typename Procedure>
int stopsOf(Procedure procedure) {
  // The work runs in a child, so what it opens or allocates is gone with it and the parent's
  // memory stays as it was. The child stops itself before and behind the procedure, and the parent
  // counts the stops between.
  const pid_t child = fork();
  if (child == 0) {
    ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
    raise(SIGSTOP);
    procedure();
    raise(SIGSTOP);
    _exit(0);
  }
  int stops = 0, status = 0;
  waitpid(child, &status, 0);
  // Each step lets the child run to the next entry to or exit from a system call, which shows as
  // SIGTRAP; the SIGSTOP of the second raise ends the loop. The signal argument is null, so the
  // first SIGSTOP is not delivered again.
  while (ptrace(PTRACE_SYSCALL, child, nullptr, nullptr) == 0 && waitpid(child, &status, 0) == child &&
         WIFSTOPPED(status) && WSTOPSIG(status) != SIGSTOP) {
    ++stops;
  }
  kill(child, SIGKILL);
  waitpid(child, &status, 0);
  return stops;
}
template <typename Procedure>
double systemCalls(Procedure procedure) {
  // The empty procedure gives the stops that belong to the two raises, and they are taken off.
  // Open, read and close leave 6 stops, thus 3 calls.
  return (stopsOf(procedure) - stopsOf([] {})) / 2.0;  // each stops at its beginning and its end
}
double callsOfOpening(int samples) {
  const StoredFilm film(samples);
  DisposeMovie(film.open());  // some things are only done once
  // Not disposed of here, as the movie belongs to the child, which is killed.
  return systemCalls([&] { film.open(); });
}
double callsOfReading(int samples) {
  const StoredFilm film(samples);
  return systemCalls([] {
    const int file = open(path, O_RDONLY);
    char bytes[4096];
    use(read(file, bytes, sizeof bytes));
    close(file);
  });
}
const Comparison calls("system calls of opening a small movie", 10, 40, callsOfOpening, callsOfReading);

// What the system says of the process's memory, in KB.
double memoryNow(const char* what) {
  const int file = open("/proc/self/status", O_RDONLY);
  // One byte stays zero to end the text for strstr. atof skips the blanks behind the name and
  // stops at the unit, so a line with 5120 kB gives 5120; a missing line gives 0.
  char text[4096]{};
  use(read(file, text, sizeof text - 1));
  close(file);
  const char* line = std::strstr(text, what);
  return line ? std::atof(line + std::strlen(what)) : 0;
}
double memoryOfOpening(int samples, const char* what) {
  const StoredFilm film(samples);
  // Free memory goes back to the system first; otherwise the opening could reuse it and seem to
  // need less.
  malloc_trim(0);
  const int file = open("/proc/self/clear_refs", O_WRONLY);
  use(write(file, "5", 1));  // forgets what was the most before
  close(file);
  // Right after the reset the peak starts again from the present size, so VmRSS serves as the
  // start for both measures.
  const double before = memoryNow("VmRSS:");
  Movie movie = film.open();
  malloc_trim(0);
  const double after = memoryNow(what);
  DisposeMovie(movie);
  return after - before;
}
double mostMemory(int samples) { return memoryOfOpening(samples, "VmHWM:"); }
double memoryAfterwards(int samples) { return memoryOfOpening(samples, "VmRSS:"); }
// Where each sample lies, and how large it is.
double memoryOfList(int samples) {
  // 8 + 4 = 12 bytes a sample, or 11,718.75 KB for 1,000,000 of them.
  return samples * ((sizeof(std::int64_t) + sizeof(std::int32_t)) / 1024.0);
}
const Comparison mostAtOnce("KB at most while opening, by samples", 1000000, 2, mostMemory, memoryOfList);
const Comparison kept("KB of an open movie, by samples", 1000000, 1, memoryAfterwards, memoryOfList);

// --- Reading while another read lasts. Its completion procedure stands for a disk that takes its time.

std::int16_t sharedFork = 0;
int readCount = 0;
// Lives outside the completion procedure because the future of std::async waits in its destructor:
// inside, reads that are held up would wait for the completion and it for them.
std::future<double> otherReads;
double besideASlowDisk = 0;

double readMuch() {
  const double start = processorTime(CLOCK_THREAD_CPUTIME_ID);
  for (int i = 0; i < readCount; ++i) {
    char bytes[100];
    Size count = sizeof bytes;
    DKRead64(sharedFork, &count, bytes, 48, nullptr);
  }
  return processorTime(CLOCK_THREAD_CPUTIME_ID) - start;
}
double readBesideSlowDisk(int reads) {
  const Film film('gnrc', path);
  sharedFork = film.fork;
  readCount = reads;
  char bytes[200]{};
  Size count = sizeof bytes;
  DKAppend64(sharedFork, &count, bytes, nullptr);
  DKFlush(sharedFork);
  ForkRequest request{};
  // Starts the other reads on a second thread while this read is not yet finished, and gives them
  // 5 seconds. If they get through, nothing is added; if they are still held up, the cost grows by
  // 5,000,000 microseconds, since readMuch counts processor time and would not show the wait.
  request.completion = [](ForkRequest*) {
    constexpr std::chrono::seconds longest{5};
    otherReads = std::async(std::launch::async, readMuch);
    const bool isHeldUp = otherReads.wait_for(longest) != std::future_status::ready;
    besideASlowDisk = isHeldUp ? 1e6 * static_cast<double>(longest.count()) : 0;
  };
  count = 1;
  DKRead64(sharedFork, &count, bytes, 48, &request);
  // The completion must have run by now, or there is no future to ask. get waits until the other
  // reads have ended.
  return besideASlowDisk + otherReads.get();
}
double readAlone(int reads) {
  const Film film('gnrc', path);
  const int file = open(path, O_RDONLY);
  const double cost = costOf([=] {
    char bytes[100];
    for (int i = 0; i < reads; ++i) use(pread(file, bytes, sizeof bytes, 0));
  });
  close(file);
  return cost;
}
const Comparison slowDisk("reads while another disk is slow", 10000, 4, readBesideSlowDisk, readAlone);

// --- Flattening

class FilmWithData {
 public:
  explicit FilmWithData(int samples) : film('gnrc', path) {
    const OwnedHandle description(plainDescription('gnrc'));
    BeginMediaEdits(film.media);
    for (int i = 0; i < samples; ++i) {
      film.add(std::string(static_cast<std::size_t>(50 + i % 100), 'x'), 10, description);
    }
    EndMediaEdits(film.media);
    film.play();
    AddMovieResource(film.movie, film.fork, nullptr, nullptr);
  }
  Film film;
};

double flatten(int samples) {
  const FilmWithData source(samples);
  FSSpec copy;
  NativePathNameToFSSpec(copyPath, &copy);
  // The copy is replaced in each round, as O_TRUNC does for the plain one. Building the source
  // stays outside the timing.
  const double cost = costOf([&] {
    DisposeMovie(FlattenMovieData(source.film.movie, flattenAddMovieToDataFork, &copy, 'test', 0,
                                  createMovieFileDeleteCurFile));
  });
  DeleteMovieFile(&copy);
  return cost;
}
double copyFile(int samples) {
  const FilmWithData source(samples);
  const double cost = costOf([] {
    const int from = open(path, O_RDONLY), to = open(copyPath, O_WRONLY | O_CREAT | O_TRUNC, 0600);
    char bytes[1 << 16];
    for (ssize_t size = 0; (size = read(from, bytes, sizeof bytes)) > 0;) {
      use(write(to, bytes, static_cast<std::size_t>(size)));
    }
    fdatasync(to);  // as safe as a flattened film
    close(from);
    close(to);
  });
  unlink(copyPath);
  return cost;
}
const Comparison flattening("flattening small samples", 100000, 12, flatten, copyFile);

}  // namespace
