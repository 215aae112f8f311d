// Links in text samples: taking them apart and writing them anew.
#include <cstring>
#include <optional>
#include <string>
#include <string_view>

#include "foundation/atoms.h"
#include "foundation/data_handlers.h"
#include "foundation/text.h"
#include "host/errors.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/memory.h"

namespace {

// --- The scan: a table tells what each kind of byte does in each state.

enum ByteKind {
  otherByte,
  // From here to `blank` the order is that of the characters in kindOf, which computes the kind
  // from the place. The columns of `steps` follow it too.
  letterA,
  letterT,
  letterM,
  letterE,
  opening,
  closing,
  doubleQuote,
  singleQuote,
  blank,
  delimiter,
  byteKinds
};

enum State : std::uint8_t {
  start,
  afterA,
  afterTag,
  afterT,
  afterM,
  afterE,
  inTag,
  inDoubleQuotes,
  inSingleQuotes,
  afterFirstTag,
  // The states above have a row in `steps`, the values below are only entries in it. `stop` does
  // get into state_, but the scan's loop ends before it could be used as a row.
  scanStates,
  skip,    // stay in this state
  stop,    // the scan ends
  endTag,  // store what the tag holds
};

// clang-format off
constexpr State steps[scanStates][byteKinds] = {
    //                  other  A       T       M       E       <      >       "               '               blank  delimiter
    /* start */        {stop,  afterA, stop,   stop,   stop,   inTag, stop,   stop,           stop,           skip,  stop},
    /* afterA */       {stop,  stop,   stop,   stop,   stop,   inTag, stop,   stop,           stop,           skip,  stop},
    /* afterTag */     {stop,  stop,   afterT, afterM, afterE, stop,  stop,   stop,           stop,           skip,  stop},
    /* afterT */       {stop,  stop,   stop,   stop,   stop,   inTag, stop,   stop,           stop,           skip,  stop},
    /* afterM */       {stop,  stop,   stop,   stop,   stop,   inTag, stop,   stop,           stop,           skip,  stop},
    /* afterE */       {stop,  stop,   stop,   stop,   stop,   inTag, stop,   stop,           stop,           skip,  stop},
    /* inTag */        {skip,  skip,   skip,   skip,   skip,   skip,  endTag, inDoubleQuotes, inSingleQuotes, skip,  skip},
    /* double quotes */{skip,  skip,   skip,   skip,   skip,   skip,  skip,   inTag,          skip,           skip,  skip},
    /* single quotes */{skip,  skip,   skip,   skip,   skip,   skip,  skip,   skip,           inTag,          skip,  skip},
    /* afterFirstTag */{stop,  stop,   stop,   stop,   stop,   stop,  stop,   stop,           stop,           skip,  afterT},
};

ByteKind kindOf(char byte, std::optional<char> delimiterByte) {
  static constexpr std::string_view special = "ATME<>\"' ";
  const std::size_t place = special.find(byte);
  // "M" is at place 2, and letterA + 2 is letterM. Small letters are not found and count as other
  // bytes.
  if (place != special.npos) return static_cast<ByteKind>(letterA + place);
  // Reached only by bytes without a meaning of their own, so a delimiter such as "<" or a blank
  // has no effect as one.
  return delimiterByte == byte ? delimiter : otherByte;
}

// An unset url or chapter means that no tag gave one, while a url may be set and empty. For target
// and embed, empty and absent are the same.
struct Link {
  std::optional<std::string> url, chapter;  // the chapter with its "#"
  std::string target, embed;
  bool hasA = false, hasM = false;
};

// With a delimiter the link is <url>:<target>, without one it has parts with letters.
class LinkScanner {
 public:
  // The whole scan runs here. A<a.mov>T<b> goes through afterA and inTag, stores "a.mov", goes on
  // through afterTag and afterT to inTag, and stores "b" as the target. A tag that is still open
  // at the end of the text is not stored.
  LinkScanner(std::string_view text, std::optional<char> delimiterByte) {
    for (std::size_t i = 0; i < text.size() && state_ != stop; ++i) {
      ByteKind kind = kindOf(text[i], delimiterByte);
      // One that nothing closes is an apostrophe.
      const bool isQuote = kind == singleQuote || kind == doubleQuote;
      // In <it's.mov> the quote has no partner. Taken as an opening quote it would hide the ">"
      // and the tag would be lost.
      if (state_ == inTag && isQuote && text.find(text[i], i + 1) == text.npos) kind = otherByte;
      const State next = steps[state_][kind];
      if (next == endTag) {
        store(text.substr(tagStart_, i - tagStart_));
        // store() has already counted this tag. With a delimiter the second tag is the last one
        // that is read.
        state_ = !delimiterByte ? afterTag : tagCount_ == 1 ? afterFirstTag : stop;
      } else if (next != skip) {
        enter(next, i + 1);
      }
    }
  }
  const Link& link() const { return link_; }

 private:
  void enter(State next, std::size_t behind) {
    // A closing quote also leads to inTag, but there the tag goes on and its start must stay. The
    // quotes themselves remain part of the contents. state_ still holds the old state here, so it
    // may be set only at the end.
    if (next == inTag && state_ != inDoubleQuotes && state_ != inSingleQuotes) {
      tagStart_ = behind;
      quotesBefore_ = hasQuotes_;
      before_ = state_;
    }
    hasQuotes_ = hasQuotes_ || next == inDoubleQuotes || next == inSingleQuotes;
    link_.hasA = link_.hasA || next == afterA;
    link_.hasM = link_.hasM || next == afterM;
    state_ = next;
  }

  void store(std::string_view contents) {
    const bool isFirst = ++tagCount_ == 1;
    // A tag with "#" is a chapter whatever letter is before it: <a.mov>T<#2> gives a chapter and
    // no target. Once an earlier tag had quotes, it is treated like other tags. Of several targets
    // or embeds the first that is not empty counts.
    if (contents.substr(0, 1) == "#" && !link_.chapter && !quotesBefore_) {
      link_.chapter = contents;
    } else if (isFirst) {
      link_.url = contents;
    } else if (before_ == afterT && link_.target.empty()) {
      link_.target = contents;
    } else if (before_ == afterE && link_.embed.empty()) {
      link_.embed = contents;
    }
  }

  Link link_;
  State state_ = start, before_ = start;  // before the tag that is read
  std::size_t tagStart_ = 0;
  int tagCount_ = 0;
  bool hasQuotes_ = false, quotesBefore_ = false;
};

// --- Parameters and results

std::optional<std::string> parameter(KMAtomContainer container, KMAtomType type) {
  // Absent and unreadable parameters look the same to the caller. The bytes are copied with any
  // zeros in them, hence upToZero.
  if (!container) return std::nullopt;
  const KMAtom atom = KMFindChildByID_priv(container, rootAtom, type, 1, nullptr);
  std::int32_t size = 0;
  void* data = nullptr;
  if (!atom || KMGetAtomDataPtr_priv(container, atom, &size, &data) != noErr) return std::nullopt;
  return std::string(static_cast<const char*>(data), static_cast<std::size_t>(size));
}

bool isSet(const std::optional<std::string>& flag) { return flag && !flag->empty() && flag->front() != 0; }

std::string upToZero(const std::string& text) { return text.c_str(); }

std::string clickText(const std::optional<std::string>& click) {
  // The vertical part is stored first but written last: v 20 and h 10 give "?10,20". With too few
  // bytes the place stays 0,0.
  struct {
    Big<std::int16_t> v, h;
  } place{};
  if (click && click->size() >= sizeof place) std::memcpy(&place, click->data(), sizeof place);
  return "?" + std::to_string(place.h) + "," + std::to_string(place.v);
}

OSErr handleWith(const std::string& text, OwnedHandle* handle) {
  // The added byte is the closing zero.
  return QRMemPtrToHand(text.c_str(), handle->out(), static_cast<Size>(text.size()) + 1);
}

// Reads the URL from where the base is. One that cannot be resolved stays as it is; only a handler that cannot
// run on this thread is an error.
OSErr resolve(const std::string& baseURL, std::string* url) {
  OwnedHandle base, relative, absolute;
  OSErr error = handleWith(upToZero(baseURL), &base);
  if (error == noErr) error = handleWith(*url, &relative);
  if (error != noErr) return error;
  Component component = nullptr;
  // Declared after the handles, so that it is destroyed before them.
  OwnedInstance handler;
  error = chooseDataHandler(base, 'url ', dataRefCanRead, &component);
  if (error == noErr) error = OpenAComponent(component, handler.out());
  // Without a usable handler *url keeps its text and the caller sees noErr.
  if (error != noErr) return error == componentNotThreadSafeErr ? error : noErr;
  // The handler must first be given the base and the relative URL before it can be asked for the
  // absolute one.
  ComponentResult result = DataHSetDataRefWithAnchor(handler, base, 'url ', relative);
  if (result == noErr) result = DataHGetDataRefAsType(handler, 'url ', absolute.out());
  if (result == componentNotThreadSafeErr) return componentNotThreadSafeErr;
  if (result == noErr && Handle{absolute}) *url = textUpToZeroIn(absolute);
  return noErr;
}

// Keeps the first error and writes nothing after it, so that write() needs to ask just once. The
// container belongs to the caller.
class ResultWriter {
 public:
  explicit ResultWriter(KMAtomContainer container) : container_(container) {}

  void putText(KMAtomType type, const std::string& text) { put(type, text.c_str(), text.size() + 1); }
  void putFlag(KMAtomType type, bool value) { put(type, &value, sizeof value); }
  OSErr error() const { return error_; }

 private:
  void put(KMAtomType type, const void* data, std::size_t size) {
    if (error_ == noErr)
      error_ = KMInsertChild_priv(container_, rootAtom, type, 1, 0, static_cast<std::int32_t>(size), data,
                                  nullptr);
  }

  KMAtomContainer container_;
  OSErr error_ = noErr;
};

// Needs a url or a chapter. If both are set, the chapter is written and the url left out. "a.mov"
// with the target "b" becomes <a.mov>T<b>, and without A, target and embed the text stays bare.
std::string linkText(const Link& link) {
  const std::string& text = link.chapter ? *link.chapter : *link.url;
  if (!link.hasA && link.target.empty() && link.embed.empty()) return text;
  std::string whole = (link.hasA ? "A<" : "<") + text + ">";
  if (!link.target.empty()) whole += "T<" + link.target + ">";
  if (!link.embed.empty()) whole += "E<" + link.embed + ">";
  return whole;
}

OSErr write(const Link& link, bool withText, KMAtomContainer* result) {
  // A container that the caller brings is added to. One made here stays in *result even if a later
  // insertion fails.
  if (!*result) {
    if (const OSErr error = KMNewAtomContainer_priv(result); error != noErr) return error;
  }
  ResultWriter writer(*result);
  if (link.url) writer.putText('url ', *link.url);
  if (!link.target.empty()) writer.putText('targ', link.target);
  // store() accepts a chapter only with its "#", so there is a character to cut off.
  if (link.chapter) writer.putText('chap', link.chapter->substr(1));
  if (!link.embed.empty()) writer.putText('mbed', link.embed);
  if (withText) writer.putText('href', linkText(link));
  writer.putFlag('auto', link.hasA);
  writer.putFlag('smap', link.hasM);
  return writer.error();
}

OSErr parse(std::string_view text, KMAtomContainer parameters, KMAtomContainer* result) {
  std::optional<char> delimiterByte;
  // 'delm' has a say only when 'altd' is set, and then its first byte counts, or ":" if there is
  // none.
  if (isSet(parameter(parameters, 'altd'))) {
    const auto given = parameter(parameters, 'delm');
    delimiterByte = given && !given->empty() ? given->front() : ':';
  }
  // The link is copied because the scanner is gone after this statement.
  Link link = LinkScanner(text, delimiterByte).link();
  if (!link.url && !link.chapter) {
    link = {};  // letters in front of a tag mean something, but not those of a plain URL
    link.url = text;
  } else if (link.hasM && link.url) {
    *link.url += clickText(parameter(parameters, 'clik'));
  }
  const auto base = parameter(parameters, 'burl');
  if (base && link.url && !link.chapter) {
    if (const OSErr error = resolve(*base, &*link.url); error != noErr) return error;
  }
  // Without a result the URL is still resolved, so its errors are reported all the same.
  return result ? write(link, isSet(parameter(parameters, 'rhrf')), result) : noErr;
}

}  // namespace

// Given text of length 0 is no link: noErr, with *result untouched. Without text the 'text'
// parameter is read, up to its first zero, and the length has no effect. With neither, length 0
// writes a link with an empty url and another length is paramErr.
OSErr KMParseTextHREF_priv(const char* text, std::int32_t length, KMAtomContainer parameters,
                           KMAtomContainer* result) {
  if (length < 0) return paramErr;
  return withoutExceptions([&]() -> OSErr {
    if (text) return length == 0 ? noErr : parse({text, static_cast<std::size_t>(length)}, parameters, result);
    if (!parameters) return length == 0 ? parse({}, nullptr, result) : paramErr;
    const std::string stored = upToZero(parameter(parameters, 'text').value_or(""));
    return stored.empty() ? noErr : parse(stored, parameters, result);
  });
}

OSErr FormatHREF(const char* text, Size length, bool hasA, const char* target, Size targetLength,
                 const char* embed, Size embedLength, char** link, Size* linkLength) {
  const auto part = [](const char* bytes, Size size) {
    return bytes && size > 0 ? std::string(bytes, static_cast<std::size_t>(size)) : std::string();
  };
  return withoutExceptions([&]() -> OSErr {
    Link parts;
    // Set even when it is empty, as linkText needs it. A "#" in the text gets no special treatment
    // here.
    parts.url = part(text, length);
    parts.hasA = hasA;
    parts.target = part(target, targetLength);
    parts.embed = part(embed, embedLength);
    const std::string whole = linkText(parts);
    *linkLength = static_cast<Size>(whole.size());
    // The reported length leaves out the closing zero.
    return DupString(whole.data(), *linkLength, 0, link);
  });
}

// The zero is not taken from extraRoom but has a byte of its own. With length 0 `bytes` is not
// read and may be NULL. On failure *copy is NULL.
OSErr DupString(const void* bytes, Size length, Size extraRoom, char** copy) {
  OSErr error = noErr;
  *copy = static_cast<char*>(KMMallocWithError(static_cast<std::size_t>(length + extraRoom) + 1, &error));
  if (!*copy) return error;
  if (length > 0) std::memcpy(*copy, bytes, static_cast<std::size_t>(length));
  (*copy)[length] = '\0';
  return noErr;
}
