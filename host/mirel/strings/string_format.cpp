// Formats: those of the C library, and "%@" for objects.
#include <climits>
#include <cstdarg>
#include <cstddef>
#include <cstdio>
#include <cstring>
#include <string>

#include "host/errors.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/mirel/strings/text.h"
#include "host/plain_locale.h"

namespace {

// One specification: flags, width, precision, length, conversion.
struct Specification {
  std::string flags;
  int width = 0;
  int precision = -1;  // none
  std::string length;
  char16_t conversion = 0;
};

// Works through a format once, from front to back. run() copies plain text, read() takes one
// specification apart, and add() fetches its argument and appends the result. The unread format
// and the argument list move on together, so each specification must take exactly the arguments it
// was passed, in order, or the later ones are misread.
class Formatter {
 public:
  Formatter(TextBuilder& text, MRDictionaryRef options, std::u16string_view format, va_list arguments)
      : text_(text), options_(options), rest_(format) {
    // The copy leaves the caller's list for the caller to end. It needs a va_end of its own, which
    // the destructor gives, and so a Formatter must not be copied.
    va_copy(arguments_, arguments);
  }
  Formatter(const Formatter&) = delete;
  Formatter& operator=(const Formatter&) = delete;
  ~Formatter() { va_end(arguments_); }

  void run() {
    while (!rest_.empty()) {
      const std::size_t plain = std::min(rest_.find(u'%'), rest_.size());
      text_.add(rest_.substr(0, plain));
      rest_.remove_prefix(plain);
      if (rest_.empty()) return;
      // Kept from before read(), which moves past the specification, so that an unknown one can be
      // put back with its percent sign.
      const std::u16string_view start = rest_;
      if (!add(read())) {
        // Nobody can tell what was passed for it, so it and all that follows stand as they are.
        text_.add(start);
        return;
      }
    }
  }

 private:
  char16_t next() const { return rest_.empty() ? u'\0' : rest_.front(); }

  bool skip(char16_t unit) {
    if (next() != unit) return false;
    rest_.remove_prefix(1);
    return true;
  }

  int readNumber() {
    if (skip(u'*')) return va_arg(arguments_, int);
    std::int64_t number = 0;
    for (; next() >= u'0' && next() <= u'9'; rest_.remove_prefix(1)) {
      // Held at INT_MAX, so that a long row of digits cannot overflow. No digits at all give 0.
      number = std::min<std::int64_t>(number * 10 + (next() - u'0'), INT_MAX);
    }
    return static_cast<int>(number);
  }

  Specification read() {
    Specification spec;
    rest_.remove_prefix(1);
    // strchr also finds the closing zero of its list, hence the test for 0 first. Units beyond
    // ASCII are looked up as '?', which is in neither list, so that the cast to char cannot make
    // them look like a flag.
    for (; next() != 0 && std::strchr("-+ #0'", next() < 0x80 ? next() : '?'); rest_.remove_prefix(1)) {
      if (spec.flags.find(static_cast<char>(next())) == std::string::npos)
        spec.flags += static_cast<char>(next());
    }
    spec.width = readNumber();
    if (spec.width < 0) {
      // A negative width can come only from '*' and means left-aligned: -8 becomes the flag '-'
      // and 8. INT_MIN has no positive counterpart and counts as no width.
      spec.flags += '-';
      spec.width = spec.width == INT_MIN ? 0 : -spec.width;
    }
    // A point without digits means precision 0; a negative one from '*' means none.
    if (skip(u'.')) spec.precision = std::max(readNumber(), -1);
    for (; next() != 0 && std::strchr("hlqLjzt", next() < 0x80 ? next() : '?'); rest_.remove_prefix(1)) {
      spec.length += static_cast<char>(next());
    }
    if (spec.length == "q") spec.length = "ll";
    // At the end of the format this is 0, which add() does not know, so a lone '%' at the end
    // stays as text.
    spec.conversion = next();
    if (!rest_.empty()) rest_.remove_prefix(1);
    return spec;
  }

  bool add(const Specification& spec) {
    switch (spec.conversion) {
      case u'%':
        text_.add(u"%");
        return true;
      case u'd':
      case u'i':
        return addInteger(spec);
      case u'o':
      case u'u':
      case u'x':
      case u'X':
        return addInteger(spec);
      case u'a':
      case u'A':
      case u'e':
      case u'E':
      case u'f':
      case u'F':
      case u'g':
      case u'G':
        if (spec.length == "L") return addPrinted(spec, va_arg(arguments_, long double));
        return addPrinted(spec, va_arg(arguments_, double));
      case u'p':
        return addPrinted(spec, va_arg(arguments_, void*));
      case u'n':
        // The pointer is taken to keep the later arguments in step, but nothing is written through
        // it.
        va_arg(arguments_, void*);
        return true;
      case u'c':
        return addCharacter(spec, va_arg(arguments_, int));
      case u's':
        if (spec.length == "l") return addWide(spec, va_arg(arguments_, const wchar_t*));
        return addBytes(spec, va_arg(arguments_, const char*));
      case u'@':
        return addObject(spec, va_arg(arguments_, MRTypeRef));
      default:
        return false;
    }
  }

  // The type fetched must be as wide as what was passed. "h" and "hh" arrive promoted to int, and
  // snprintf narrows them by the length still in the format. Signed types serve for unsigned
  // conversions too, as the conversion letter decides how the bits are read.
  bool addInteger(const Specification& spec) {
    if (spec.length == "ll") return addPrinted(spec, va_arg(arguments_, long long));
    if (spec.length == "l") return addPrinted(spec, va_arg(arguments_, long));
    if (spec.length == "j") return addPrinted(spec, va_arg(arguments_, std::intmax_t));
    if (spec.length == "z") return addPrinted(spec, va_arg(arguments_, std::size_t));
    if (spec.length == "t") return addPrinted(spec, va_arg(arguments_, std::ptrdiff_t));
    return addPrinted(spec, va_arg(arguments_, int));
  }

  // Builds a C format for this one value, with stars already turned into numbers: "%-*.*f" with 8
  // and 2 becomes "%-8.2f".
  template <typename T>
  bool addPrinted(const Specification& spec, T value) {
    std::string format = "%" + spec.flags;
    if (spec.width > 0) format += std::to_string(spec.width);
    if (spec.precision >= 0) format += '.' + std::to_string(spec.precision);
    format += spec.length + static_cast<char>(spec.conversion);
    const PlainLocale plain;
    char few[128];
    const int length = std::snprintf(few, sizeof few, format.c_str(), value);
    // The argument is already used up, so the format can go on without this value.
    if (length < 0) return true;
    // snprintf returns the full length even when it had to cut. 127 characters and the closing
    // zero just fit; from 128 on the value is printed again into a string of the right size.
    if (length < static_cast<int>(sizeof few)) {
      text_.addBytes({few, static_cast<std::size_t>(length)});
      return true;
    }
    std::string many(static_cast<std::size_t>(length) + 1, '\0');
    std::snprintf(many.data(), many.size(), format.c_str(), value);
    text_.addBytes({many.data(), static_cast<std::size_t>(length)});
    return true;
  }

  bool addCharacter(const Specification& spec, int character) {
    const wchar_t wide[] = {static_cast<wchar_t>(character), 0};
    if (spec.length == "l") return addWide(spec, wide);
    const char byte = static_cast<char>(character);
    TextBuilder text;
    // A single byte from 0x80 on is not UTF-8, so addBytes reads it as Roman.
    text.addBytes({&byte, 1});
    if (!text.isComplete()) throw std::bad_alloc();
    return addPadded(spec, text.view());
  }

  bool addWide(const Specification& spec, const wchar_t* wide) {
    if (!wide) return addPadded(spec, u"(null)");
    std::u16string units;
    // The precision is tested before the character is read, so an array without a closing zero
    // works when the precision ends it.
    for (int i = 0; (spec.precision < 0 || i < spec.precision) && wide[i] != 0; ++i) {
      const auto code = static_cast<char32_t>(wide[i]);
      // Beyond 0xFFFF a surrogate pair is needed: 0x1F600 gives 0xD7C0 + 0x7D = 0xD83D, then
      // 0xDC00 + 0x200 = 0xDE00.
      if (code >= 0x10000) units += static_cast<char16_t>(0xD7C0 + (code >> 10));
      units += static_cast<char16_t>(code < 0x10000 ? code : 0xDC00 + (code & 0x3FF));
    }
    return addPadded(spec, units);
  }

  bool addBytes(const Specification& spec, const char* bytes) {
    if (!bytes) return addPadded(spec, u"(null)");
    // The precision counts bytes here, not characters, and strnlen does not read beyond it.
    const std::size_t length =
        spec.precision < 0 ? std::strlen(bytes) : strnlen(bytes, static_cast<std::size_t>(spec.precision));
    TextBuilder text;
    text.addBytes({bytes, length});
    if (!text.isComplete()) throw std::bad_alloc();
    return addPadded(spec, text.view());
  }

  // A string stands for itself. Other objects are asked for their formatting description, which
  // gets the options, and failing that for the general one. The precision counts units: "%.3@"
  // with "hello" gives "hel".
  bool addObject(const Specification& spec, MRTypeRef object) {
    Owned<MRStringRef> text;
    if (MRGetTypeID(object) == stringType)
      text = Owned<MRStringRef>::retained(static_cast<MRStringRef>(object));
    const MRRuntimeClass* type = MRRuntimeGetClass(MRGetTypeID(object));
    if (!text && type && type->copyFormattingDescription)
      text.reset(type->copyFormattingDescription(object, options_));
    if (!text) text.reset(MRCopyDescription(object));
    if (!text) throw std::bad_alloc();
    const std::u16string_view units = text.get()->view();
    return addPadded(spec,
                     spec.precision < 0 ? units : units.substr(0, static_cast<std::size_t>(spec.precision)));
  }

  // The width counts UTF-16 units and does not shorten longer text: "%5@" with "abc" gives two
  // blanks and "abc". Blanks are used even with the flag '0'.
  bool addPadded(const Specification& spec, std::u16string_view units) {
    const std::size_t width = static_cast<std::size_t>(spec.width);
    const std::size_t blanks = width > units.size() ? width - units.size() : 0;
    const bool left = spec.flags.find('-') != std::string::npos;
    if (!left) text_.add(blanks, u' ');
    text_.add(units);
    if (left) text_.add(blanks, u' ');
    return true;
  }

  TextBuilder& text_;
  MRDictionaryRef options_;
  std::u16string_view rest_;
  va_list arguments_;
};

}  // namespace

void addFormat(TextBuilder& text, MRDictionaryRef options, std::u16string_view format, va_list arguments) {
  Formatter(text, options, format, arguments).run();
}

MRStringRef MRStringCreateWithFormatAndArguments(MRAllocatorRef allocator, MRDictionaryRef options,
                                                 MRStringRef format, va_list arguments) {
  return withoutExceptions([&]() -> MRStringRef {
    if (!format) return nullptr;
    TextBuilder text;
    addFormat(text, options, format->view(), arguments);
    // NULL when memory ran out while the text grew, so a shortened text is not handed out.
    return text.string(allocator);
  });
}

MRStringRef MRStringCreateWithFormat(MRAllocatorRef allocator, MRDictionaryRef options, MRStringRef format,
                                     ...) {
  va_list arguments;
  va_start(arguments, format);
  const MRStringRef made = MRStringCreateWithFormatAndArguments(allocator, options, format, arguments);
  va_end(arguments);
  return made;
}

void MRStringAppendFormat(MRMutableStringRef string, MRDictionaryRef options, MRStringRef format, ...) {
  va_list arguments;
  va_start(arguments, format);
  // The new text is finished before the string changes, so the string may itself be an argument,
  // and a failure leaves it as it was.
  const Owned<MRStringRef> more(MRStringCreateWithFormatAndArguments(nullptr, options, format, arguments));
  va_end(arguments);
  if (more) MRStringAppend(string, more);
}
