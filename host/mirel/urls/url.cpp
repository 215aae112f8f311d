/*
 * Keeps a URL as the text it was written with plus an optional base, and answers questions about
 * it by resolving the two on demand. Creation ends in MRURLCreateWithString, which lets in only
 * text that passes isUrlText. A query for a part calls absoluteText, which resolves up the chain
 * of bases, and reads the part from the resulting UrlText. An edit changes such a UrlText and
 * sends it back through createUrl, so its result stands alone without a base. Names are
 * percent-encoded on the way into a path and decoded on the way out.
 */
#include "host/mirel/url.h"

#include <filesystem>

#include "host/errors.h"
#include "host/mirel/owned.h"
#include "host/mirel/runtime.h"
#include "host/mirel/strings/utf8.h"
#include "host/mirel/urls/file_url.h"
#include "host/mirel/urls/url_path.h"
#include "host/mirel/urls/url_text.h"

// Both fields are filled in once by MRURLCreateWithString and hold references that finalize gives
// back; the base may be null.
struct MRURL : MRObject {
  MRStringRef text;
  MRURLRef base;
};

namespace {

UrlText absoluteText(MRURLRef url) {
  const UrlText own(utf8Of(url->text).value_or(""));
  return url->base ? own.resolvedAgainst(absoluteText(url->base)) : own;
}

void finalize(void* object) {
  const auto* url = static_cast<MRURL*>(object);
  MRRelease(url->text);
  MRRelease(url->base);
}

bool equal(MRTypeRef a, MRTypeRef b) {
  const auto *first = static_cast<MRURLRef>(a), *second = static_cast<MRURLRef>(b);
  return MREqual(first->text, second->text) && MREqual(first->base, second->base);
}

// Leaving out the base keeps equal URLs on equal hashes; URLs that differ only in their base share
// one.
MRHashCode hash(MRTypeRef url) { return MRHash(static_cast<MRURLRef>(url)->text); }

MRStringRef describe(MRTypeRef url) {
  return createString(nullptr, absoluteText(static_cast<MRURLRef>(url)).text());
}

constexpr MRRuntimeClass urlClass = {
    .name = "MRURL", .finalize = finalize, .equal = equal, .hash = hash, .copyDebugDescription = describe};

MRURLRef createUrl(MRAllocatorRef allocator, const UrlText& text, MRURLRef base = nullptr) {
  // If no string can be made, the NULL goes on to MRURLCreateWithString, which answers nullptr for
  // it.
  const Owned<MRStringRef> string(createString(allocator, text.text()));
  return MRURLCreateWithString(allocator, string, base);
}

// A missing part gives nullptr, while a part that is there but empty gives an empty string.
MRStringRef copyPart(const std::optional<std::string>& part) {
  return part ? createString(nullptr, *part) : nullptr;
}

// The end of the path up to which it names the folder, and that of the last name.
struct LastName {
  std::size_t begin, end;
  explicit LastName(std::string_view path) {
    // For "/a/b/" end is 4 and begin is 3, which leaves "b". For "/" the search finds nothing,
    // npos + 1 wraps to 0, and both are 0.
    end = path.find_last_not_of('/') + 1;
    begin = path.substr(0, end).rfind('/') + 1;
  }
};

// A path in a URL has a closing "/" exactly when it leads to a folder.
std::string encodePathOf(std::string path, bool isFolder) {
  while (path.size() > 1 && path.ends_with('/')) path.pop_back();
  // "/a/b//" becomes "/a/b" for a file and "/a/b/" for a folder; the root stays "/" for both.
  if (isFolder && !path.ends_with('/')) path += '/';
  return encodePath(path);
}

}  // namespace

// Answers decoded bytes without asking for UTF-8, unlike MRURLCopyFileSystemPath. It doesn't catch
// exceptions, so callers wrap it in withoutExceptions.
std::optional<std::string> pathOfFileUrl(MRURLRef url) {
  if (!url) return std::nullopt;
  const UrlText text = absoluteText(url);
  std::string path = decodePath(text.path);
  // An escaped "%00" decodes to a zero byte, at which a call that takes a C string would stop
  // reading.
  if (!text.isFile() || !path.starts_with('/') || path.find('\0') != path.npos) return std::nullopt;
  return path;
}

MRURLRef createFileUrl(MRAllocatorRef allocator, std::string path, bool isFolder) {
  return createUrl(allocator, UrlText("file://" + encodePathOf(std::move(path), isFolder)));
}

MRTypeID MRURLGetTypeID() {
  static const MRTypeID type = MRRuntimeRegisterClass(&urlClass);
  return type;
}

MRURLRef MRURLCreateWithString(MRAllocatorRef allocator, MRStringRef text, MRURLRef base) {
  return withoutExceptions([&]() -> MRURLRef {
    const std::optional<std::string> utf8 = utf8Of(text);
    // Empty text is allowed only with a base, where it means the base itself without its fragment.
    if (!utf8 || !isUrlText(*utf8) || (utf8->empty() && !base)) return nullptr;
    const Owned<MRStringRef> copy(MRStringCreateCopy(allocator, text));
    if (!copy) return nullptr;
    auto* url = createInstance<MRURL>(allocator, MRURLGetTypeID());
    if (!url) return nullptr;
    // The local owner gives up its reference at the end of the scope, so the URL takes one of its
    // own.
    url->text = MRRetain(copy.get());
    url->base = MRRetain(base);
    return url;
  });
}

MRURLRef MRURLCreateWithBytes(MRAllocatorRef allocator, const void* bytes, MRIndex length,
                              TextEncoding encoding, MRURLRef base) {
  // Bytes that make no string leave a NULL here, and that becomes a nullptr URL in the next call.
  const Owned<MRStringRef> text(MRStringCreateWithBytes(allocator, bytes, length, encoding, false));
  return MRURLCreateWithString(allocator, text, base);
}

// Answers the text as written, not resolved, and without a new reference: it lives only as long as
// something holds it, such as the URL.
MRStringRef MRURLGetString(MRURLRef url) { return url ? url->text : nullptr; }

MRURLRef MRURLCopyAbsoluteURL(MRURLRef url) {
  return withoutExceptions([&]() -> MRURLRef {
    // Without a base the URL is absolute as far as it can be, so the same object comes back with
    // one more reference.
    if (!url || !url->base) return MRRetain(url);
    return createUrl(MRGetAllocator(url), absoluteText(url));
  });
}

MRStringRef MRURLCopyScheme(MRURLRef url) {
  return withoutExceptions(
      [&]() -> MRStringRef { return url ? copyPart(absoluteText(url).scheme) : nullptr; });
}

MRStringRef MRURLCopyHostName(MRURLRef url) {
  return withoutExceptions(
      [&]() -> MRStringRef { return url ? copyPart(absoluteText(url).host()) : nullptr; });
}

MRStringRef MRURLCopyLastPathComponent(MRURLRef url) {
  return withoutExceptions([&]() -> MRStringRef {
    if (!url) return nullptr;
    const UrlText text = absoluteText(url);
    if (!text.hasNames()) return nullptr;
    const LastName place(text.path);
    const std::string written = text.path.substr(place.begin, place.end - place.begin);
    const std::string name = decodePath(written);
    // In a file URL "a%3Ab" decodes to "a:b" and is shown as "a/b". If the decoded bytes are no
    // UTF-8, the escaped spelling is given instead.
    if (MRStringRef decoded = createString(nullptr, text.isFile() ? exchangeColons(name) : name))
      return decoded;
    return createString(nullptr, written);  // a name in some other encoding
  });
}

MRURLRef MRURLCreateCopyDeletingLastPathComponent(MRAllocatorRef allocator, MRURLRef url) {
  return withoutExceptions([&]() -> MRURLRef {
    if (!url) return nullptr;
    UrlText text = absoluteText(url);
    if (!text.hasNames()) return nullptr;
    // Cuts where the last name begins, so "/a/b/" and "/a/b" both become "/a/", still marked as a
    // folder.
    text.path.resize(LastName(text.path).begin);
    if (text.path.empty()) text.path = text.authority ? "/" : "./";
    text.endAtPath();
    return createUrl(allocator, text);
  });
}

MRURLRef MRURLCreateCopyAppendingPathComponent(MRAllocatorRef allocator, MRURLRef url, MRStringRef name,
                                               bool isFolder) {
  return withoutExceptions([&]() -> MRURLRef {
    const std::optional<std::string> utf8 = utf8Of(name);
    if (!url || !utf8) return nullptr;
    UrlText text = absoluteText(url);
    if (!text.hasNames()) return nullptr;
    if (!text.path.ends_with('/') && !(text.path.empty() && !text.authority)) text.path += '/';
    // Encoding keeps the name a single one: "a/b" is added as "a%2Fb", or as "a%3Ab" in a file
    // URL, where the marks are exchanged first.
    text.path += encodeName(text.isFile() ? exchangeColons(*utf8) : *utf8);
    if (isFolder) text.path += '/';
    text.endAtPath();
    return createUrl(allocator, text);
  });
}

MRStringRef MRURLCopyFileSystemPath(MRURLRef url, std::int32_t style) {
  return withoutExceptions([&]() -> MRStringRef {
    if (!url) return nullptr;
    const UrlText text = absoluteText(url);
    const std::string path = decodePath(text.path);
    if (!text.hasNames() || path.empty() || path.find('\0') != path.npos) return nullptr;
    return copyPart(pathInStyle(path, style));
  });
}

MRURLRef MRURLCreateWithFileSystemPath(MRAllocatorRef allocator, MRStringRef path, std::int32_t style,
                                       bool isFolder) {
  return MRURLCreateWithFileSystemPathRelativeToBase(allocator, path, style, isFolder, nullptr);
}

MRURLRef MRURLCreateWithFileSystemPathRelativeToBase(MRAllocatorRef allocator, MRStringRef path,
                                                     std::int32_t style, bool isFolder, MRURLRef base) {
  return withoutExceptions([&]() -> MRURLRef {
    const std::optional<std::string> utf8 = utf8Of(path);
    if (!utf8 || utf8->empty()) return nullptr;
    // A base makes the path count as relative, which matters for colon paths: their first name is
    // then no volume.
    std::optional<std::string> own = pathFromStyle(*utf8, style, base != nullptr);
    if (!own) return nullptr;
    if (base) {
      while (own->starts_with("//")) own->erase(0, 1);  // would name a host
      // The path is encoded before it is parsed, so a "?" or "#" in a file's name isn't cut off as
      // query or fragment.
      return createUrl(allocator, UrlText(encodePathOf(*own, isFolder)), base);
    }
    if (!own->starts_with('/')) {
      std::error_code error;
      // On failure current_path answers an empty path and sets the error, so the string built here
      // is thrown away below.
      own = std::filesystem::current_path(error).string() + "/" + *own;
      if (error) return nullptr;
    }
    return createFileUrl(allocator, *own, isFolder);
  });
}
