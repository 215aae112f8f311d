/*
 * Writes an object and all it contains as an XML property list. Writer::write() picks the form by
 * type and calls itself through writeArray() and writeDictionary(), adding to one shared string.
 * Any value that has no XML form makes the whole chain return false, and the unfinished text is
 * then thrown away. Checking a list is the same walk with the text ignored.
 */
#include <vector>

#include "host/errors.h"
#include "host/mirel/array.h"
#include "host/mirel/data.h"
#include "host/mirel/date.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/property_list.h"
#include "host/mirel/property_lists/property_list_values.h"
#include "host/mirel/strings/utf8.h"

namespace {

// Writes while it checks: a list that cannot be written is found on the way.
class Writer {
 public:
  // `depth` is the number of collections around the value. The caller has already indented the
  // line; write() adds the element and the line feed.
  bool write(MRTypeRef value, int depth);
  std::string xml;

 private:
  bool writeArray(MRArrayRef array, int depth);
  bool writeDictionary(MRDictionaryRef dictionary, int depth);
  bool writeString(const char* element, MRTypeRef string);
  void writeElement(const char* element, std::string_view text) {
    xml.append("<").append(element).append(">").append(text).append("</").append(element).append(">\n");
  }
  void indent(int depth) { xml.append(static_cast<std::size_t>(depth), '\t'); }
};

bool Writer::write(MRTypeRef value, int depth) {
  const MRTypeID type = MRGetTypeID(value);
  if (type == MRStringGetTypeID()) return writeString("string", value);
  if (type == MRArrayGetTypeID()) return writeArray(static_cast<MRArrayRef>(value), depth);
  if (type == MRDictionaryGetTypeID()) return writeDictionary(static_cast<MRDictionaryRef>(value), depth);
  if (type == MRBooleanGetTypeID()) {
    xml += value == kMRBooleanTrue ? "<true/>\n" : "<false/>\n";
  } else if (type == MRNumberGetTypeID()) {
    const auto* number = static_cast<MRNumberRef>(value);
    // This test must agree with the one in writtenNumber(), or the element's name would not fit
    // its text.
    writeElement(MRNumberGetType(number) >= kMRNumberFloat32 ? "real" : "integer", writtenNumber(number));
  } else if (type == MRDataGetTypeID()) {
    const auto* data = static_cast<MRDataRef>(value);
    writeElement("data",
                 writtenBase64(MRDataGetBytes(data), static_cast<std::size_t>(MRDataGetLength(data))));
  } else if (type == MRDateGetTypeID()) {
    const double time = MRDateGetAbsoluteTime(static_cast<MRDateRef>(value));
    // Must come before writtenDate(), which relies on the range.
    if (!isWritableTime(time)) return false;
    writeElement("date", writtenDate(time));
  } else {
    return false;
  }
  return true;
}

bool Writer::writeArray(MRArrayRef array, int depth) {
  // Depths 0 to 511 may hold a collection, so 512 can be nested, as many as the reader accepts.
  // The limit also ends the recursion for an array that contains itself.
  if (depth == deepestPropertyList) return false;
  xml += "<array>\n";
  for (MRIndex i = 0; i < MRArrayGetCount(array); ++i) {
    indent(depth + 1);
    if (!write(MRArrayGetValueAtIndex(array, i), depth + 1)) return false;
  }
  indent(depth);
  xml += "</array>\n";
  return true;
}

bool Writer::writeDictionary(MRDictionaryRef dictionary, int depth) {
  if (depth == deepestPropertyList) return false;
  const auto count = static_cast<std::size_t>(MRDictionaryGetCount(dictionary));
  // The pointers are borrowed from the dictionary, so there is nothing to release, but it must not
  // change during the walk.
  std::vector<const void*> keys(count), values(count);
  MRDictionaryGetKeysAndValues(dictionary, keys.data(), values.data());
  xml += "<dict>\n";
  for (std::size_t i = 0; i < count; ++i) {
    indent(depth + 1);
    // A dictionary may have keys of other types, but the format knows only strings. The type check
    // comes first because writeString() casts without looking.
    if (MRGetTypeID(keys[i]) != MRStringGetTypeID() || !writeString("key", keys[i])) return false;
    indent(depth + 1);
    if (!write(values[i], depth + 1)) return false;
  }
  indent(depth);
  xml += "</dict>\n";
  return true;
}

// XML has no way to write the other control characters, nor the two last units of 16 bits.
bool Writer::writeString(const char* element, MRTypeRef string) {
  const std::optional<std::string> text = utf8Of(static_cast<MRStringRef>(string));
  if (!text || text->find("\xEF\xBF\xBE") != text->npos || text->find("\xEF\xBF\xBF") != text->npos)
    return false;
  std::string written;
  written.reserve(text->size());
  for (const char c : *text) {
    if (c == '&') {
      written += "&amp;";
    } else if (c == '<') {
      written += "&lt;";
    } else if (c == '>') {
      // XML does not allow "]]>" in plain text, so escaping each > spares a search for that
      // sequence.
      written += "&gt;";
    } else if (c == '\r') {
      written += "&#13;";  // a plain one would be read as a line feed
    } else if (static_cast<unsigned char>(c) < ' ' && c != '\t' && c != '\n') {
      return false;
    } else {
      written += c;
    }
  }
  writeElement(element, written);
  return true;
}

}  // namespace

MRDataRef MRPropertyListCreateXMLData(MRAllocatorRef allocator, MRTypeRef list) {
  return withoutExceptions([&]() -> MRDataRef {
    Writer writer;
    writer.xml = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<plist version=\"1.0\">\n";
    if (!writer.write(list, 0)) return nullptr;
    writer.xml += "</plist>\n";
    // The length of a data object is an MRIndex, so a longer text could not be described by the
    // cast below.
    if (writer.xml.size() > INT32_MAX) return nullptr;
    return MRDataCreate(allocator, writer.xml.data(), static_cast<MRIndex>(writer.xml.size()));
  });
}

bool MRPropertyListIsValid(MRTypeRef list) {
  // This builds the complete text only to drop it, so it costs about as much as writing the list.
  return withoutExceptions([&] { return Writer().write(list, 0); });
}
