// What went wrong, in words. Functions here end by an easy::Error then; easy::run shows its text.
#pragma once

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <exception>
#include <filesystem>
#include <fstream>
#include <string>
#include <utility>

#include "host/mirel/string.h"
#include "host/text.h"
#include "kinemo/kinemo.h"

namespace easy {

class Error : public std::exception {
 public:
  // The text is for who knows better than textOf what went wrong.
  Error(OSErr error, std::string path, std::string text = "")
      : number(error), file(std::move(path)), text_(std::move(text)) {}
  const char* what() const noexcept override;  // see textOf

  OSErr number;
  std::string file;

 private:
  mutable std::string text_;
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

inline std::string utf8Of(MRStringRef string) {
  std::string text(
      static_cast<std::size_t>(MRStringGetMaximumSizeForEncoding(MRStringGetLength(string), encodingUTF8)) +
          1,
      '\0');
  MRStringGetCString(string, text.data(), static_cast<MRIndex>(text.size()), encodingUTF8);
  text.resize(text.find('\0'));
  return text;
}

// Why a file is no movie. Most media files consist of atoms: a size, a type of four characters, and data. One
// of these comes first.
inline std::string whyNoMovie(const std::string& path) {
  static const std::string first[] = {"ftyp", "moov", "mdat", "free", "skip", "wide", "pnot"};
  std::error_code ignored;
  if (std::filesystem::is_directory(path, ignored)) return "It is a folder. Choose a film in it.";
  const std::uintmax_t size = std::filesystem::file_size(path, ignored);
  if (ignored) return "";
  if (size == 0) return "It is empty.";
  std::ifstream file(path, std::ios::binary);
  struct {
    Big<std::uint32_t> size;
    char type[4];
    Big<std::uint64_t> largeSize;
  } atom{};
  bool hasMovie = false;
  for (std::uintmax_t place = 0; place < size;) {
    file.seekg(static_cast<std::streamoff>(place)).read(reinterpret_cast<char*>(&atom), sizeof atom);
    file.clear();
    const std::uint64_t length = atom.size == 1   ? +atom.largeSize
                                 : atom.size == 0 ? size - place  // all the rest
                                                  : +atom.size;
    const bool isAtom = length >= 8 && std::all_of(atom.type, atom.type + 4, [](char c) { return c >= ' '; });
    if (!isAtom || (place == 0 && !std::count(first, std::end(first), std::string(atom.type, 4)))) break;
    if (length > size - place)
      return "It ends too early: " + std::to_string(length - (size - place)) + " bytes are missing.";
    place += length;
    hasMovie = hasMovie || std::string(atom.type, 4) == "moov";
    if (place == size && !hasMovie)
      return "It is still being recorded, or that was broken off. Wait for its end, or try a program that "
             "rescues films.";
  }
  return "It is none, or needs a plug-in that reads it.";
}

// After the last write. A small file is only now on its way, and a full disk noticed.
inline void finish(std::ofstream& file, const std::string& path) {
  if (!file.flush()) throw Error{errno == ENOSPC ? dskFulErr : errno == EACCES ? permErr : ioErr, path};
}

inline bool isAddress(const std::string& path) { return path.find("://") != path.npos; }

// A folder, a pipe or a device.
inline bool isNoPlainFile(const std::string& path) {
  std::error_code ignored;
  return std::filesystem::exists(path, ignored) && !std::filesystem::is_regular_file(path, ignored);
}

// Whether there is the folder that a file is to lie in.
inline bool hasFolder(const std::string& path) {
  std::error_code ignored;
  return isAddress(path) ||
         std::filesystem::exists(std::filesystem::absolute(path, ignored).parent_path(), ignored);
}

// An address can have its user's name and password before the server's name, which nobody else shall read.
inline std::string shownName(const std::string& path) {
  const std::size_t start = path.find("://"), server = start + 3;
  if (start == path.npos) return path;
  const std::size_t at = path.substr(0, path.find_first_of("/?#", server)).rfind('@');
  return at == path.npos || at < server ? path : path.substr(0, server) + path.substr(at + 1);
}

// For a terminal, which would obey what else may be in the texts of films and the names of files.
inline std::string printable(std::string text) {
  const auto isControl = [](char c) { return (c >= 0 && c < ' ' && c != '\n' && c != '\t') || c == 0x7F; };
  std::replace_if(text.begin(), text.end(), isControl, '?');
  for (std::size_t at = 0; (at = text.find('\xC2', at)) != text.npos; ++at)  // UTF-8 has more, of two bytes
    if (at + 1 < text.size() && text[at + 1] < '\xA0') text.replace(at, 2, "?");
  return text;
}

// What went wrong, and what can be done, as users read it.
inline std::string textOf(const Error& error) {
  const std::string name = error.file.empty() ? "the movie" : shownName(error.file);
  if (error.number == ioErr && isAddress(error.file))
    return "The server did not send \u201c" + name + "\u201d as it should. Try again later.";
  if (error.number == permErr && isAddress(error.file))
    return "The server does not let everybody have \u201c" + name +
           "\u201d. It may ask for a name and a password: write them into the address, as in "
           "\u201chttps://name:password@server/film\u201d.";
  const std::string why = error.number == noMovieFound ? whyNoMovie(error.file) : "";
  std::string text;
  KMClearMovieErrorList(nullptr);
  KMAddMovieError(nullptr, nullptr, error.number, nullptr);
  const KMAtomContainer list = KMGetMovieErrorList(nullptr);
  for (const KMAtomType part : {KMAtomType{'errs'}, KMAtomType{'erre'}}) {
    if (part == 'erre' && !why.empty()) break;
    unsigned char line[256] = {};
    const KMAtom atom = KMFindChildByIndex(list, rootAtom, part, 1, nullptr);
    if (atom) KMCopyAtomDataToPtr(list, atom, true, sizeof line, line, nullptr);
    const std::string found(line + 1, line + 1 + line[0]);
    text += (text.empty() ? "" : " ") + convert(found, encodingRoman, encodingUTF8);
  }
  KMClearMovieErrorList(nullptr);
  if (text.empty())  // nobody has the texts then
    text =
        "\u201c^FILE\u201d: error ^ERRORNUMBER. The library is not open: call EnterMovies before all others, "
        "or "
        "do the work in easy::run.";
  const std::pair<std::string, std::string> marks[] = {
      {"^FILE", name}, {"^APPNAME", "this program"}, {"^ERRORNUMBER", std::to_string(error.number)}};
  for (const auto& [mark, meaning] : marks) {
    for (std::size_t at = 0; (at = text.find(mark, at)) != text.npos; at += meaning.size())
      text.replace(at, mark.size(), meaning);
  }
  if (text[0] >= 'a' && text[0] <= 'z') text[0] -= 'a' - 'A';  // as in "this program"
  return why.empty() ? text : text + " " + why;
}

inline const char* Error::what() const noexcept {
  try {
    if (text_.empty()) text_ = textOf(*this);
    return text_.c_str();
  } catch (const std::exception&) {
    return "There is too little memory to say what went wrong.";
  }
}

// Does the work with the library open.
template <typename Work>
int run(Work work) {
  int result = 1;
  try {
    check(EnterMovies());
    work();
    if (std::fflush(stdout) != 0 || std::ferror(stdout))
      throw Error{errno == ENOSPC ? dskFulErr : ioErr, "standard output"};
    result = 0;
  } catch (const std::exception& error) {
    std::fflush(stdout);
    std::fprintf(stderr, "%s\n", printable(error.what()).c_str());
  }
  ExitMovies();
  return result;
}

}  // namespace easy
