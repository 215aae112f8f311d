// What every program needs around the library's own calls. Copy this file into yours, and change it as you
// like.
//
// Functions here end by an exception when something goes wrong. easy::run shows the library's text for it and
// answers 1, as the result of main.
#pragma once

#include <host/displays.h>
#include <host/files.h>
#include <host/fixed.h>
#include <host/grevel.h>
#include <host/memory.h>
#include <host/mirel/array.h>
#include <host/mirel/data.h>
#include <host/mirel/dictionary.h>
#include <host/mirel/owned.h>
#include <host/mirel/string.h>
#include <host/text.h>
#include <host/theme.h>
#include <kinemo/kinemo.h>

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <exception>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <utility>
#include <vector>

namespace easy {

// --- Errors

struct Error {
  OSErr number;
  std::string file;
};
inline void check(OSErr error, const std::string& file = "") {
  if (error != noErr) throw Error{error, file};
}

// The library's own texts, and those in its media, are in its classic encoding.
inline std::string convert(const std::string& text, TextEncoding from, TextEncoding to) {
  TextConverter* converter = nullptr;
  std::string made(4 * text.size(), '\0');
  Size used = 0, produced = 0;
  if (TECCreateConverter(&converter, from, to) != noErr) return text;
  TECConvertText(converter, text.data(), static_cast<Size>(text.size()), &used, made.data(),
                 static_cast<Size>(made.size()), &produced);
  TECDisposeConverter(converter);
  made.resize(static_cast<std::size_t>(produced));
  return made;
}

// Why a file is no movie. Most media files consist of atoms: a size, a type of four characters, and data. One
// of these comes first.
inline std::string whyNoMovie(const std::string& path) {
  static const std::string first[] = {"ftyp", "moov", "mdat", "free", "skip", "wide", "pnot"};
  std::error_code ignored;
  const std::uintmax_t size = std::filesystem::file_size(path, ignored);
  if (ignored) return "";
  if (size == 0) return "It is empty.";
  std::ifstream file(path, std::ios::binary);
  struct {
    Big<std::uint32_t> size;
    char type[4];
    Big<std::uint64_t> largeSize;
  } atom{};
  for (std::uintmax_t place = 0; place < size;) {
    file.seekg(static_cast<std::streamoff>(place)).read(reinterpret_cast<char*>(&atom), sizeof atom);
    file.clear();
    const std::uint64_t length = atom.size == 1 ? +atom.largeSize : +atom.size;
    const bool isAtom = length >= 8 && std::all_of(atom.type, atom.type + 4, [](char c) { return c >= ' '; });
    if (!isAtom || (place == 0 && !std::count(first, std::end(first), std::string(atom.type, 4)))) break;
    if (length > size - place)
      return "It ends too early: " + std::to_string(length - (size - place)) + " bytes are missing.";
    place += length;
  }
  return "It is none, or needs a plug-in that reads it.";
}

inline bool isAddress(const std::string& path) { return path.find("://") != path.npos; }

// What went wrong, and what can be done, as users read it.
inline std::string textOf(const Error& error) {
  if (error.number == ioErr && isAddress(error.file))
    return "The server did not send \u201c" + error.file + "\u201d as it should. Try again later.";
  const std::string why = error.number == noMovieFound ? whyNoMovie(error.file) : "";
  std::string text;
  KMClearMovieErrorList(nullptr);
  KMAddMovieError(nullptr, nullptr, error.number, nullptr);
  const KMAtomContainer list = KMGetMovieErrorList(nullptr);
  for (const KMAtomType part : {'errs', 'erre'}) {
    if (part == 'erre' && !why.empty()) break;
    unsigned char line[256] = {};
    const KMAtom atom = KMFindChildByIndex(list, rootAtom, part, 1, nullptr);
    if (atom) KMCopyAtomDataToPtr(list, atom, true, sizeof line, line, nullptr);
    const std::string found(line + 1, line + 1 + line[0]);
    text += (text.empty() ? "" : " ") + convert(found, encodingRoman, encodingUTF8);
  }
  KMClearMovieErrorList(nullptr);
  const std::pair<std::string, std::string> marks[] = {
      {"^FILE", error.file}, {"^APPNAME", "this program"}, {"^ERRORNUMBER", std::to_string(error.number)}};
  for (const auto& [mark, meaning] : marks) {
    for (std::size_t at = 0; (at = text.find(mark, at)) != text.npos; at += meaning.size())
      text.replace(at, mark.size(), meaning);
  }
  return why.empty() ? text : text + " " + why;
}

// Does the work with the library open.
template <typename Work>
int run(Work work) {
  int result = 1;
  try {
    check(EnterMovies());
    work();
    result = 0;
  } catch (const Error& error) {
    std::fflush(stdout);
    std::fprintf(stderr, "%s\n", textOf(error).c_str());
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
  }
  ExitMovies();
  return result;
}

// --- Movies

// A movie that goes with its owner.
class Film {
 public:
  explicit Film(Movie movie) : movie_(movie) {}
  Film(Film&& other) noexcept : movie_(std::exchange(other.movie_, nullptr)) {}
  Film& operator=(Film&& other) noexcept {
    std::swap(movie_, other.movie_);
    return *this;
  }
  ~Film() {
    if (movie_) DisposeMovie(movie_);
  }
  operator Movie() const { return movie_; }

 private:
  Movie movie_;
};

// The address with letters beyond ASCII as servers know them: "%D0%A4".
inline std::string plainAddress(const std::string& address) {
  std::string plain;
  for (const char byte : address) {
    char code[4] = {byte};
    if (byte & 0x80) std::snprintf(code, sizeof code, "%%%02X", byte & 0xFF);
    plain += code;
  }
  return plain;
}

// A file, which need not be there yet, or the address of one on a server, as in "http://localhost/film.mov".
class File {
 public:
  explicit File(const std::string& path) {
    if (isAddress(path)) {
      const std::string address = plainAddress(path);
      const OSErr error = KMNewDataReferenceFromURL(
          address.data(), static_cast<std::uint32_t>(address.size()), 0, dataRef.out(), &type);
      check(error == memFullErr ? fnfErr : error, path);  // text that is no address, as with a space in it
      return;
    }
    const std::string whole = std::filesystem::absolute(path).string();
    OSErr error = KMNewDataReferenceFromFullPath(whole.data(), static_cast<std::uint32_t>(whole.size()),
                                                 posixPathStyle, 0, dataRef.out(), &type);
    if (error == memFullErr) error = refer(whole.c_str());
    check(error, path);
  }
  OwnedHandle dataRef;
  OSType type = 0;

 private:
  // For names that are no UTF-8.
  OSErr refer(const char* path) {
    FSSpec file;
    const OSErr error = NativePathNameToFSSpec(path, &file);
    return error == noErr || error == fnfErr ? KMNewDataReferenceFromFSSpec(&file, 0, dataRef.out(), &type)
                                             : error;
  }
};

// The formats that a film has and nothing here decodes, as in "'avc1', 'mp4a'".
inline std::string missingFormats(Movie movie) {
  Owned<MRArrayRef> tracks;
  std::string names;
  if (KMGetMovieMissingComponents(movie, nullptr, tracks.out()) != noErr || !tracks) return names;
  for (MRIndex i = 0; i < MRArrayGetCount(tracks); ++i) {
    const auto track = static_cast<MRDictionaryRef>(MRArrayGetValueAtIndex(tracks, i));
    const auto data = static_cast<MRDataRef>(MRDictionaryGetValue(track, MRLiteral("MissingComponents")));
    for (MRIndex at = 0; data && at < MRDataGetLength(data); at += MRIndex{sizeof(MissingComponent)}) {
      MissingComponent missing;
      std::memcpy(&missing, MRDataGetBytes(data) + at, sizeof missing);
      const Big<OSType> format = missing.subtype;
      names += (names.empty() ? "'" : ", '") + std::string(reinterpret_cast<const char*>(&format), 4) + "'";
    }
  }
  return names;
}

// Says what of a film will not be seen or heard, and why.
inline void tellWhatIsMissing(Movie movie, const std::string& path) {
  const auto status = static_cast<OSErr>(GetMovieStatus(movie, nullptr));
  if (status == noErr) return;
  const std::string formats = status == noCodec ? missingFormats(movie) : "";
  const std::string text = formats.empty() ? textOf({status, path})
                                           : "\u201c" + path + "\u201d needs a decoder for " + formats + ".";
  static std::string told;  // a view finds it too
  if (std::exchange(told, text) != text) std::fprintf(stderr, "%s\n", text.c_str());
}

// Opens a movie, or anything else that an importer knows. What of it is missing is told on standard error.
// With newMovieIdleImportOK it may still grow while it plays.
inline Film open(const std::string& path, std::uint32_t flags = 0) {
  std::error_code ignored;
  if (!isAddress(path) && !std::filesystem::exists(path, ignored) && !ignored) throw Error{fnfErr, path};
  // A folder, a pipe or a device.
  if (std::filesystem::exists(path, ignored) && !std::filesystem::is_regular_file(path, ignored))
    throw Error{noMovieFound, path};
  const File file(path);
  Movie movie = nullptr;
  check(NewMovieFromDataRef(&movie, newMovieActive | flags, nullptr, file.dataRef, file.type), path);
  Film film(movie);
  tellWhatIsMissing(film, path);
  return film;
}

// Where data lies that could not be read: on a server, or in a file that is missing, or else in that of the
// movie's first track.
inline std::string sourceOf(Movie movie) {
  std::string source = "the movie";
  for (std::int32_t i = GetMovieTrackCount(movie); i > 0; --i) {
    OwnedHandle dataRef, path;
    OSType type = 0;
    const Media media = GetTrackMedia(GetMovieIndTrack(movie, i));
    if (GetMediaDataRef(media, 1, dataRef.out(), &type, nullptr) != noErr) continue;
    if (type == 'url ' && std::strncmp(*Handle{dataRef}, "http", 4) == 0) return *Handle{dataRef};
    if (KMGetDataReferenceFullPath(dataRef, type, posixPathStyle, path.out()) != noErr) continue;
    source.assign(*Handle{path}, static_cast<std::size_t>(GetHandleSize(path)));
    std::error_code ignored;
    if (!std::filesystem::exists(source, ignored)) break;
  }
  return source;
}

// A server may go away while its film plays in a view. Then this is told too.
inline void tellErrors(UXViewRef movieView) {
  const MCActionFilterWithRefConUPP tell = [](Word controller, Word action, Word state, Word) {
    const Word movie = MCGetIndMovie(controller.to<ComponentInstance>(), 0);
    if (action == Word(controllerLoadStateChanged) && state.to<std::int32_t>() < 0)
      tellWhatIsMissing(movie.to<Movie>(), sourceOf(movie.to<Movie>()));
    return ComponentResult{0};  // the controller goes on
  };
  MCSetActionFilterWithRefCon(UXMovieViewGetMovieController(movieView), tell, 0);
}

// Saves a movie with all its data in one new file. When that fails, a film that was there stays.
inline void save(Movie movie, const std::string& path) {
  std::error_code ignored;
  const bool isNew = !std::filesystem::exists(path, ignored) && !ignored;
  const File file(path);
  const Film saved(FlattenMovieDataToDataRef(movie, flattenAddMovieToDataFork, file.dataRef, file.type,
                                             'KNPL', 0, createMovieFileDeleteCurFile));
  const OSErr error = GetMoviesError();
  if (error != noErr && isNew) std::filesystem::remove(path, ignored);
  const bool hasFolder = std::filesystem::exists(std::filesystem::absolute(path).parent_path(), ignored);
  const std::string source = error == noErr ? "" : sourceOf(movie);
  // No writing ends so, and servers break off more often than disks.
  const bool isReading = error == eofErr || error == transferFailed || (error == fnfErr && hasFolder) ||
                         (error == ioErr && isAddress(source));
  check(error, isReading ? source : path);
}

// The place of a film that is being made. If there is one of that name already, the new one is made beside it
// and takes its place when it is whole; what never became whole goes.
class NewFile {
 public:
  explicit NewFile(const std::string& path)
      : path_(std::filesystem::weakly_canonical(std::filesystem::absolute(path))),  // a link stays one
        made_(freeName(path_)) {
    if (std::filesystem::is_directory(path_)) throw Error{dupFNErr, path};
    if (!std::filesystem::exists(std::filesystem::path(path_).parent_path())) throw Error{fnfErr, path};
    // Nobody may replace an old film that its owner has protected.
    if (std::filesystem::exists(path_) && access(path_.c_str(), W_OK) != 0) throw Error{permErr, path};
  }
  ~NewFile() {
    std::error_code ignored;
    if (!isWhole_) std::filesystem::remove(made_, ignored);
  }
  NewFile(const NewFile&) = delete;
  NewFile& operator=(const NewFile&) = delete;

  const std::string& path() const { return made_; }  // where to make it
  void isWhole() {
    isWhole_ = true;  // it stays, also when it cannot take the other one's place
    if (made_ != path_) {
      FSRef made, old;
      check(FSPathMakeRef(made_.c_str(), &made, nullptr), made_);
      check(FSPathMakeRef(path_.c_str(), &old, nullptr), path_);
      check(FSExchangeObjects(&made, &old), path_);
      if (FSPathMakeRef(made_.c_str(), &old, nullptr) == noErr) FSDeleteObject(&old);
    }
  }

 private:
  static std::string freeName(std::string path) {
    while (std::filesystem::exists(path)) path += ".new";
    return path;
  }

  const std::string path_, made_;
  bool isWhole_ = false;
};

inline double secondsOf(Movie movie) { return double(GetMovieDuration(movie)) / GetMovieTimeScale(movie); }

// Waits until all of a film is there that comes from a server. Drawing never waits: who takes one picture
// after the other would get old ones, or none.
inline void waitFor(Movie movie, const std::string& path) {
  for (std::int32_t state = 0; (state = GetMovieLoadState(movie)) < loadStateComplete;) {
    if (state < 0) throw Error{static_cast<OSErr>(GetMovieStatus(movie, nullptr)), path};
    MoviesTask(movie, 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
}

// Plays to the end. Between its turns the program sleeps.
inline void play(Movie movie) {
  StartMovie(movie);
  while (!IsMovieDone(movie)) {
    MoviesTask(movie, 0);
    TimeValue milliseconds = 0;
    KMGetTimeUntilNextTask(&milliseconds, 1000);
    std::this_thread::sleep_for(std::chrono::milliseconds(std::clamp<TimeValue>(milliseconds, 1, 20)));
  }
}

// --- Pictures

// A picture in memory. What is drawn between its making and its end goes there.
class Canvas {
 public:
  Canvas(int width, int height) {
    const Rect bounds{0, 0, static_cast<std::int16_t>(height), static_cast<std::int16_t>(width)};
    check(NewGWorld(&world_, 32, &bounds, nullptr, nullptr, 0));
    GetGWorld(&port_, &device_);
    SetGWorld(world_, nullptr);
    EraseRect(&bounds);
  }
  ~Canvas() {
    SetGWorld(port_, device_);
    DisposeGWorld(world_);
  }
  Canvas(const Canvas&) = delete;
  Canvas& operator=(const Canvas&) = delete;

  GWorldPtr world() const { return world_; }
  int width() const { return (*GetPortPixMap(world_))->bounds.right; }
  int height() const { return (*GetPortPixMap(world_))->bounds.bottom; }
  // The pixels of a row: alpha, red, green and blue, a byte each.
  const char* row(int y) const {
    const PixMapHandle pixels = GetPortPixMap(world_);
    return GetPixBaseAddr(pixels) + y * KMGetPixMapHandleRowBytes(pixels);
  }

 private:
  GWorldPtr world_ = nullptr;
  CGrafPtr port_ = nullptr;
  GDHandle device_ = nullptr;
};

// What the movie shows at its present time. A turned film lies beside its origin, so it is moved there
// meanwhile. One that is in a window goes on there.
inline void draw(Movie movie, const Canvas& canvas) {
  CGrafPtr port = nullptr;
  GDHandle device = nullptr;
  MatrixRecord place;
  Rect box;
  GetMovieGWorld(movie, &port, &device);
  GetMovieMatrix(movie, &place);
  GetMovieBox(movie, &box);
  OffsetRect(&box, static_cast<std::int16_t>(-box.left), static_cast<std::int16_t>(-box.top));
  SetMovieGWorld(movie, canvas.world(), nullptr);
  SetMovieBox(movie, &box);
  UpdateMovie(movie);
  MoviesTask(movie, 0);
  SetMovieMatrix(movie, &place);
  SetMovieGWorld(movie, port, device);
}

// Telephones turn a film about its corner and leave it beside its place. Lays it where other films lie, so
// that their parts go together.
inline void layInPlace(Movie movie) {
  MatrixRecord ofMovie;
  Rect box;
  GetMovieMatrix(movie, &ofMovie);
  SetMovieMatrix(movie, nullptr);
  GetMovieBox(movie, &box);
  SetMovieMatrix(movie, &ofMovie);
  for (std::int32_t i = 1; i <= GetMovieTrackCount(movie); ++i) {
    const Track track = GetMovieIndTrack(movie, i);
    MatrixRecord place;
    GetTrackMatrix(track, &place);
    TranslateMatrix(&place, -box.left * 0x10000, -box.top * 0x10000);
    SetTrackMatrix(track, &place);
  }
}

// A film with its controller's bar below, in proportion: smaller where the main screen has no room for it, and larger
// where the window would have none for its title and buttons.
inline void fitOnScreen(UXRect& frame, float barHeight) {
  constexpr float edges = 60;  // the window's title, and what the desktop has at its edges
  GDHandle device = nullptr;
  DMGetGDeviceByDisplayID(PVMainDisplayID(), &device, false);
  const Rect screen = (*device)->rect;
  const float width = float(screen.right - screen.left),
              height = float(screen.bottom - screen.top) - edges - barHeight;
  constexpr float leastWidth = 240;
  const float scale =
      std::min({std::max(1.f, leastWidth / std::max(frame.width, 1.f)), width / std::max(frame.width, 1.f),
                height / std::max(frame.height - barHeight, 1.f)});
  frame.width = std::floor(frame.width * scale);
  frame.height = std::floor((frame.height - barHeight) * scale) + barHeight;
}

// In UTF-8.
inline void setTitle(WindowRef window, const std::string& title) {
  const Owned<MRStringRef> text(MRStringCreateWithCString(nullptr, title.c_str(), encodingUTF8));
  if (text) SetWindowTitleWithMRString(window, text);
}

// Lays a movie view into the middle of its window, as large as the film's proportions allow, and does so again
// whenever the window gets another size.
inline void fillWindow(UXViewRef movieView) {
  const auto place = [](EventHandlerCallRef, EventRef, Word data) {
    const auto view = data.to<UXViewRef>();
    UXRect room{}, frame{};
    UXViewGetBounds(UXViewGetSuperview(view), &room);
    UXViewGetOptimalBounds(view, &frame);
    const float bar = UXMovieViewGetControllerBarSize(view).height, film = frame.height - bar;
    const float scale = std::min(room.width / std::max(frame.width, 1.f),
                                 film > 0 ? std::max(room.height - bar, 0.f) / film : INFINITY);
    frame.width = std::round(frame.width * scale);
    frame.height = std::round(film > 0 ? film * scale : 0) + bar;
    frame.origin = {std::floor((room.width - frame.width) / 2), std::floor((room.height - frame.height) / 2)};
    UXViewSetFrame(view, &frame);
    return OSErr{eventNotHandledErr};  // others may want to know it too
  };
  place(nullptr, nullptr, movieView);
  // Its own drawing is a frame that says who gets the keys. Here there is nobody else.
  const auto drawNoFrame = [](EventHandlerCallRef, EventRef, Word) { return OSErr{noErr}; };
  InstallEventHandler(GetControlEventTarget(movieView), drawNoFrame, controlDraw, 0, nullptr);
  InstallEventHandler(GetWindowEventTarget(UXViewGetWindow(movieView)), place, windowBoundsChanged, movieView,
                      nullptr);
}

inline void savePNG(const Canvas& canvas, const std::string& path) {
  const auto number = [](std::uint32_t value) {
    return std::string{char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
  };
  std::ofstream file(path, std::ios::binary);
  const auto put = [&](const std::string& typeAndData) {
    std::uint32_t sum = ~0u;
    for (const char byte : typeAndData) {
      sum ^= static_cast<std::uint8_t>(byte);
      for (int bit = 0; bit < 8; ++bit) sum = sum >> 1 ^ (sum & 1 ? 0xEDB88320 : 0);
    }
    file << number(static_cast<std::uint32_t>(typeAndData.size() - 4)) << typeAndData << number(~sum);
  };
  // Each row is a block that is not compressed, behind a byte that says that it is no difference to another
  // row.
  std::string data = "\x78\x01";
  std::uint32_t a = 1, b = 0;
  for (int y = 0; y < canvas.height(); ++y) {
    std::string row(1, '\0');
    for (int x = 0; x < canvas.width(); ++x) row.append(canvas.row(y) + 4 * x + 1, 3);
    for (const char byte : row) b = (b + (a = (a + static_cast<std::uint8_t>(byte)) % 65521)) % 65521;
    const auto size = static_cast<std::uint16_t>(row.size());
    data += {char(y + 1 == canvas.height()), char(size), char(size >> 8), char(~size), char(~size >> 8)};
    data += row;
  }
  file << "\x89PNG\r\n\x1A\n";
  put("IHDR" + number(static_cast<std::uint32_t>(canvas.width())) +
      number(static_cast<std::uint32_t>(canvas.height())) + std::string("\x08\x02\0\0\0", 5));
  put("IDAT" + data + number(b << 16 | a));
  put("IEND");
  check(file.good() ? noErr : ioErr, path);
}

// --- Making a movie

// A new movie in a file of its own. What is added follows what is there; sound begins at the start.
class NewFilm {
 public:
  NewFilm(const std::string& path, int width, int height) : path_(path), place_(path), movie_(nullptr) {
    const File file(place_.path());
    Movie movie = nullptr;
    check(CreateMovieStorage(file.dataRef, file.type, 'KNPL', 0,
                             createMovieFileDeleteCurFile | createMovieFileDontCreateResFile, &storage_,
                             &movie),
          path);
    movie_ = Film(movie);
    pictures_ = newTrack('vide', width, height, timeScale);
  }
  ~NewFilm() {
    if (storage_) CloseMovieStorage(storage_);
  }
  NewFilm(const NewFilm&) = delete;
  NewFilm& operator=(const NewFilm&) = delete;
  operator Movie() const { return movie_; }

  void add(const Canvas& canvas, double seconds) {
    std::string data;
    for (int y = 0; y < canvas.height(); ++y) data.append(canvas.row(y), 4 * std::size_t(canvas.width()));
    addFrame('raw ', canvas.width(), canvas.height(), data, seconds);
  }
  // A picture as its codec reads it.
  void addFrame(OSType codec, int width, int height, const std::string& data, double seconds) {
    ImageDescription image{};
    image.size = sizeof image;
    image.codec = codec;
    image.width = static_cast<std::int16_t>(width);
    image.height = static_cast<std::int16_t>(height);
    image.depth = 32;
    image.colorTableID = -1;
    // Each lasts until the sum of all, so that what is rounded does not add up.
    seconds_ += seconds;
    const TimeValue duration = timeIn(seconds_) - GetMediaDuration(GetTrackMedia(pictures_));
    addSample(pictures_, image, data.data(), data.size(), std::max<TimeValue>(duration, 1), 1);
  }

  // One channel, with levels from -1 to 1.
  void addSound(const std::vector<float>& levels, int rate) {
    std::vector<Big<std::int16_t>> data;
    for (const float level : levels)
      data.push_back(static_cast<std::int16_t>(std::lround(std::clamp(level, -1.f, 1.f) * 32767)));
    SoundDescription sound{};
    sound.size = sizeof sound;
    sound.format = 'twos';
    sound.channelCount = 1;
    sound.sampleSize = 16;
    sound.sampleRate = static_cast<std::uint32_t>(rate) << 16;
    const Track track = newTrack('soun', 0, 0, rate);
    addSample(track, sound, data.data(), 2 * data.size(), 1, static_cast<std::int32_t>(data.size()));
  }

  // One sample in a track of its own, for media of any other kind.
  template <typename Description>
  void addTrack(OSType type, int width, int height, const Description& description, const std::string& data,
                double seconds) {
    addSample(newTrack(type, width, height, timeScale), description, data.data(), data.size(),
              timeIn(seconds), 1);
  }

  // A chapter lasts until the next one begins, the last one to the end.
  void addChapter(const std::string& name, double start) { chapters_.push_back({name, timeIn(start)}); }

  // The language is written as in "de" or "en_US".
  void addTitle(const std::string& title, const std::string& language) {
    KMMetaDataContext metaData = nullptr;
    check(KMCopyMovieMetaData(movie_, &metaData));
    const OSType key = 'name';
    KMMetaDataItem item = 0;
    OSErr error = KMMetaDataAddItem(metaData, 'mdta', 'comn', &key, sizeof key, title.data(),
                                    static_cast<std::uint32_t>(title.size()), metaDataUTF8, &item);
    if (error == noErr)
      error = KMMetaDataSetItemProperty(metaData, item, 'mdit', 'loc ',
                                        static_cast<std::uint32_t>(language.size() + 1), language.c_str());
    KMMetaDataRelease(metaData);
    check(error);
  }

  void save() {
    if (!chapters_.empty()) addChapterTrack();
    check(AddMovieToStorage(movie_, storage_), path_);
    check(CloseMovieStorage(std::exchange(storage_, nullptr)), path_);
    place_.isWhole();
  }

 private:
  static constexpr TimeScale timeScale = 600;
  struct Chapter {
    std::string name;
    TimeValue start;
  };

  static TimeValue timeIn(double seconds) { return static_cast<TimeValue>(std::lround(seconds * timeScale)); }

  Track newTrack(OSType type, int width, int height, TimeScale scale) {
    const Track track = NewMovieTrack(movie_, width << 16, height << 16, 0x100);
    check(NewTrackMedia(track, type, scale, nullptr, 0) ? noErr : GetMoviesError(), path_);
    return track;
  }

  // The samples are alike, and each lasts so long in the time of the media.
  template <typename Description>
  void addSample(Track track, const Description& description, const void* data, std::size_t size,
                 TimeValue duration, std::int32_t count) {
    const Media media = GetTrackMedia(track);
    OwnedHandle described;
    check(PtrToHand(&description, described.out(), sizeof description));
    const TimeValue start = GetMediaDuration(media);
    check(BeginMediaEdits(media), path_);
    check(AddMediaSample2(media, data, static_cast<Size>(size), duration, 0,
                          reinterpret_cast<SampleDescriptionHandle>(Handle{described}), count, 0, nullptr),
          path_);
    check(EndMediaEdits(media), path_);
    check(InsertMediaIntoTrack(track, GetTrackDuration(track), start, duration * count, fixedOne), path_);
  }

  void addChapterTrack() {
    const TimeValue end = GetMovieDuration(movie_);
    const Track track = newTrack('text', 0, 0, timeScale);
    TextDescription text{};
    text.size = sizeof text;
    text.type = 'text';
    constexpr std::int16_t undetermined = 0x55C4;  // "und", packed: such texts are in UTF-8
    SetMediaLanguage(GetTrackMedia(track), undetermined);
    for (std::size_t i = 0; i < chapters_.size(); ++i) {
      const TimeValue start = chapters_[i].start;
      const std::string& name = chapters_[i].name;
      const std::string sample = std::string{char(name.size() >> 8), char(name.size())} + name;
      addSample(track, text, sample.data(), sample.size(),
                (i + 1 < chapters_.size() ? chapters_[i + 1].start : end) - start, 1);
    }
    SetTrackEnabled(track, false);
    check(AddTrackReference(pictures_, track, 'chap', nullptr));
  }

  const std::string path_;
  NewFile place_;
  ComponentInstance storage_ = nullptr;
  Film movie_;
  Track pictures_ = nullptr;
  double seconds_ = 0;  // how long its pictures last
  std::vector<Chapter> chapters_;
};

}  // namespace easy
