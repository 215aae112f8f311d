/*
 * Reads an XML property list into objects with expat. The parser calls the static handlers, which
 * pass through go() to start(), addText() and end(); these share the stack of open elements, the
 * stacks of finished values and keys, and the text of the current leaf. The first error is kept in
 * error_, stops the parser and turns later callbacks into nothing. In a build without expat the
 * function only reports that.
 */
#include "host/mirel/property_list.h"

#ifdef HALDEN_HAS_EXPAT

#include <expat.h>

#include <memory>
#include <vector>

#include "host/errors.h"
#include "host/mirel/array.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "host/mirel/property_lists/property_list_values.h"
#include "host/mirel/strings/utf8.h"

namespace {

// The order matters: holdsValues() takes everything up to `array` as an element that contains
// others.
enum class Kind { list, dictionary, array, key, string, whole, real, yes, no, data, date };

struct Element {
  std::string_view name;
  Kind kind;
};
constexpr Element elements[] = {
    {"string", Kind::string}, {"key", Kind::key},   {"integer", Kind::whole}, {"dict", Kind::dictionary},
    {"array", Kind::array},   {"true", Kind::yes},  {"false", Kind::no},      {"real", Kind::real},
    {"data", Kind::data},     {"date", Kind::date}, {"plist", Kind::list},
};

bool holdsValues(Kind kind) { return kind <= Kind::array; }

// Builds the list from the inside out: the values of every element that is still open lie on one stack, and
// those of the innermost one become an array or a dictionary when it ends.
class Reader {
 public:
  Reader(MRAllocatorRef allocator, std::uint32_t options) : allocator_(allocator), options_(options) {}
  // After an error the stacks still hold finished values and keys, each with one hold of ours.
  // After a success both are empty.
  ~Reader() {
    for (const void* value : values_) MRRelease(value);
    for (const void* key : keys_) MRRelease(key);
  }

  MRTypeRef read(MRDataRef xml, std::string& error);

 private:
  struct Open {
    Kind kind;
    std::size_t firstValue, firstKey;
  };

  // A parser that was told to stop may still call them.
  template <typename Step>
  static void go(void* pointer, Step step) {
    auto& reader = *static_cast<Reader*>(pointer);
    if (!reader.error_.empty()) return;
    // The handlers are called from C code, which an exception must not pass through, so it becomes
    // an ordinary error here.
    const bool isDone = withoutExceptions([&] {
      step(reader);
      return true;
    });
    if (!isDone) reader.fail("no memory");
  }
  static void onStart(void* reader, const char* name, const char**) {
    go(reader, [&](Reader& r) { r.start(name); });
  }
  static void onEnd(void* reader, const char*) {
    go(reader, [](Reader& r) { r.end(); });
  }
  static void onText(void* reader, const char* text, int length) {
    go(reader, [&](Reader& r) { r.addText({text, static_cast<std::size_t>(length)}); });
  }
  // When a document names an outside DTD that is not loaded, expat reports an unknown entity as
  // skipped instead of failing. Without this handler its text would silently be missing from the
  // value.
  static void onSkippedEntity(void* reader, const char* name, int) {
    go(reader, [&](Reader& r) { r.fail("an entity that is not declared: " + std::string(name)); });
  }

  void start(std::string_view name);
  void end();
  void addText(std::string_view text);
  void fail(const std::string& why);

  const char* whyNotHere(Kind kind) const;
  MRTypeRef makeLeaf(Kind kind);
  MRTypeRef makeString();
  MRTypeRef makeData();
  MRTypeRef makeArray(const Open& open);
  MRTypeRef makeDictionary(const Open& open);

  const MRAllocatorRef allocator_;
  const std::uint32_t options_;
  XML_Parser parser_ = nullptr;
  std::vector<Open> open_;
  std::vector<const void*> values_, keys_;
  std::string text_;
  std::string error_;
};

MRTypeRef Reader::read(MRDataRef xml, std::string& error) {
  const std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser(XML_ParserCreate(nullptr),
                                                                            XML_ParserFree);
  if (!parser) return nullptr;
  parser_ = parser.get();
  XML_SetUserData(parser_, this);
  XML_SetElementHandler(parser_, onStart, onEnd);
  XML_SetCharacterDataHandler(parser_, onText);
  XML_SetSkippedEntityHandler(parser_, onSkippedEntity);
  // Refusing external entities ends the parse with an error, so a list cannot pull in other files.
  XML_SetExternalEntityRefHandler(
      parser_,
      [](XML_Parser, const char*, const char*, const char*, const char*) -> int { return XML_STATUS_ERROR; });
  const auto* bytes = reinterpret_cast<const char*>(MRDataGetBytes(xml));
  if (XML_Parse(parser_, bytes, MRDataGetLength(xml), true) != XML_STATUS_OK || !error_.empty()) {
    if (error_.empty()) error_ = XML_ErrorString(XML_GetErrorCode(parser_));
    error = "line " + std::to_string(XML_GetCurrentLineNumber(parser_)) + ": " + error_;
    return nullptr;
  }
  // A parse without error has seen a whole plist element at the root, and start() and end() made
  // sure that it holds exactly one value. Clearing the stack without a release passes our hold on
  // to the caller.
  MRTypeRef list = values_.back();
  values_.clear();
  return list;
}

void Reader::fail(const std::string& why) {
  error_ = why;
  XML_StopParser(parser_, false);
}

// What is wrong with an element of this kind at this place, or NULL.
const char* Reader::whyNotHere(Kind kind) const {
  if (open_.empty()) return kind == Kind::list ? nullptr : "not a property list";
  const Open& parent = open_.back();
  // Only what lies above the parent's starting marks belongs to it. If an outer array has two
  // finished values and a dictionary opens after them, its firstValue is 2, and the dictionary
  // counts from zero.
  const std::size_t values = values_.size() - parent.firstValue, keys = keys_.size() - parent.firstKey;
  if (kind == Kind::list || !holdsValues(parent.kind)) return "an element in the wrong place";
  if (parent.kind == Kind::list && values > 0) return "more than one value";
  // In a dictionary a key is due when there are as many keys as values. With one key and no value
  // the counts differ, so a second key is refused and a value is let through. Anywhere else a key
  // is wrong.
  if ((kind == Kind::key) != (parent.kind == Kind::dictionary && keys == values)) {
    return "keys and values do not alternate";
  }
  // The plist element itself is on the stack too, so a size of 512 means 511 open collections and
  // one more may start; the 513th is refused. The writer has the same limit.
  return open_.size() > deepestPropertyList && holdsValues(kind) ? "nested too deep" : nullptr;
}

void Reader::start(std::string_view name) {
  for (const Element& element : elements) {
    if (element.name != name) continue;
    if (const char* why = whyNotHere(element.kind)) return fail(why);
    open_.push_back({element.kind, values_.size(), keys_.size()});
    text_.clear();
    return;
  }
  fail("an unknown element: " + std::string(name));
}

void Reader::addText(std::string_view text) {
  // Expat may deliver one text in several pieces, so they are joined. One buffer is enough because
  // a leaf cannot contain another element. Elsewhere only the blanks of the layout are let
  // through.
  const Kind kind = open_.back().kind;
  if (!holdsValues(kind) && kind != Kind::yes && kind != Kind::no) {
    text_ += text;
  } else if (text.find_first_not_of(" \t\r\n") != text.npos) {
    fail("text in the wrong place");
  }
}

void Reader::end() {
  const Open open = open_.back();
  open_.pop_back();
  if (open.kind == Kind::list) {
    // Further values have already been refused in whyNotHere(), so only the empty list is left to
    // catch.
    if (values_.empty()) fail("no value");
    return;
  }
  Owned<MRTypeRef> value(open.kind == Kind::array        ? makeArray(open)
                         : open.kind == Kind::dictionary ? makeDictionary(open)
                                                         : makeLeaf(open.kind));
  if (!value) return fail("a value that cannot be read");
  (open.kind == Kind::key ? keys_ : values_).push_back(value);
  // The Owned gives up its hold only after push_back has succeeded; if that throws, the value is
  // still released.
  static_cast<void>(value.give());
}

MRTypeRef Reader::makeLeaf(Kind kind) {
  switch (kind) {
    case Kind::key:
      return createString(allocator_, text_);
    case Kind::string:
      return makeString();
    case Kind::whole:
      return readWholeNumber(allocator_, text_);
    case Kind::real:
      return readRealNumber(allocator_, text_);
    case Kind::yes:
      return kMRBooleanTrue;
    case Kind::no:
      return kMRBooleanFalse;
    case Kind::data:
      return makeData();
    // Only dates arrive here, since end() deals with lists, arrays and dictionaries itself.
    default:
      return readDate(allocator_, text_);
  }
}

MRTypeRef Reader::makeString() {
  Owned<MRStringRef> string(createString(allocator_, text_));
  // The options are compared as whole values, not as flags: strings and data become mutable for
  // this one value only, while arrays and dictionaries do so for everything but
  // kMRPropertyListImmutable.
  if (options_ != kMRPropertyListMutableContainersAndLeaves) return string.give();
  return string ? MRStringCreateMutableCopy(allocator_, string) : nullptr;
}

MRTypeRef Reader::makeData() {
  const std::optional<std::string> bytes = readBase64(text_);
  if (!bytes) return nullptr;
  const auto length = static_cast<MRIndex>(bytes->size());
  if (options_ != kMRPropertyListMutableContainersAndLeaves)
    return MRDataCreate(allocator_, bytes->data(), length);
  Owned<MRMutableDataRef> data(MRDataCreateMutable(allocator_, length));
  if (data) MRDataAppendBytes(data, bytes->data(), length);
  // The append reports nothing here, so the length shows whether all the bytes got in. A shorter
  // result counts as a failure.
  return data && MRDataGetLength(data) == length ? data.give() : nullptr;
}

// Takes the values above a place off a stack; the collection has its own hold on them by then.
void drop(std::vector<const void*>& stack, std::size_t first) {
  for (std::size_t i = first; i < stack.size(); ++i) MRRelease(stack[i]);
  stack.resize(first);
}

MRTypeRef Reader::makeArray(const Open& open) {
  const auto count = static_cast<MRIndex>(values_.size() - open.firstValue);
  Owned<MRArrayRef> array(
      MRArrayCreate(allocator_, values_.data() + open.firstValue, count, &kMRObjectElements));
  // With values a, b, c on the stack and firstValue 1, the array gets b and c, and a stays for the
  // parent; end() then pushes the array above it. The values are dropped even when the array could
  // not be made, as they are no longer needed.
  drop(values_, open.firstValue);
  if (options_ == kMRPropertyListImmutable || !array) return array.give();
  return MRArrayCreateMutableCopy(allocator_, array);
}

MRTypeRef Reader::makeDictionary(const Open& open) {
  const std::size_t count = values_.size() - open.firstValue;
  // This happens when the dictionary ends right after a key. The check must come before the
  // creation, which reads `count` entries from both stacks.
  if (keys_.size() - open.firstKey != count) return nullptr;  // a key without a value
  Owned<MRDictionaryRef> dictionary(
      MRDictionaryCreate(allocator_, keys_.data() + open.firstKey, values_.data() + open.firstValue,
                         static_cast<MRIndex>(count), &kMRObjectElements, &kMRObjectElements));
  drop(values_, open.firstValue);
  drop(keys_, open.firstKey);
  if (options_ == kMRPropertyListImmutable || !dictionary) return dictionary.give();
  return MRDictionaryCreateMutableCopy(allocator_, dictionary);
}

}  // namespace

MRTypeRef MRPropertyListCreateFromXMLData(MRAllocatorRef allocator, MRDataRef xml, std::uint32_t options,
                                          MRStringRef* error) {
  return withoutExceptions([&] {
    if (error) *error = nullptr;
    // This text stands when there is no data at all; read() replaces it with the line and the
    // reason when parsing fails.
    std::string why = "no data";
    MRTypeRef list = xml ? Reader(allocator, options).read(xml, why) : nullptr;
    if (!list && error) *error = createString(allocator, why);
    return list;
  });
}

#else

MRTypeRef MRPropertyListCreateFromXMLData(MRAllocatorRef, MRDataRef, std::uint32_t, MRStringRef* error) {
  if (error) *error = MRLiteral("the host was built without expat");
  return nullptr;
}

#endif
