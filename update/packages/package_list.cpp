/*
 * Turns two kinds of package lists into one shape of atom tree and looks things up in it. The
 * server's text is not parsed as a whole: one helper cuts out an element and moves an offset
 * behind it, another finds an attribute in the piece that was cut out. Tables pair attribute names
 * with atom types, and an AtomWriter collects the tree before it goes into a container. FSSpecs
 * from this machine take the same way with one leaf per package. Leaves are written with ID 1, and
 * reading an atom's text relies on that.
 */
#include "update/packages/package_list.h"

#include "foundation/atom_writer.h"
#include "host/handle_contents.h"
#include "host/pascal_text.h"
#include "host/text.h"
#include "update/texts.h"

namespace {

// A row ties an attribute to the leaf made from it. Without a needed attribute the element is
// dropped; a decoded one has its percent escapes turned into bytes, and the others are stored as
// they were sent.
struct Attribute {
  std::string_view name;
  KMAtomType atom;
  bool isNeeded, isDecoded;
};
constexpr Attribute packageAttributes[] = {{"name", 'pnam', true, true},
                                           {"display_name", 'punm', true, true},
                                           {"target_os", 'tos ', true, false},
                                           {"checksum", 'csum', false, false},
                                           {"url", 'url ', false, false},
                                           {"VPW_string", 'vpws', false, true},
                                           {"after_install", 'pact', false, false},
                                           {"size", 'size', false, false},
                                           {"install_size", 'isiz', false, false}};
constexpr Attribute fileAttributes[] = {{"name", 'fnam', true, true},
                                        {"display_name", 'unam', true, true},
                                        {"version", 'vers', false, false},
                                        {"moddate", 'fmdt', true, false},
                                        {"install_location", 'loca', true, true}};

// False: one that is needed is missing.
template <std::size_t count>
bool hasWhatIsNeeded(std::string_view tag, const Attribute (&attributes)[count]) {
  for (const Attribute& attribute : attributes) {
    if (attribute.isNeeded && !findTagParameter(tag, attribute.name)) return false;
  }
  return true;
}

// An absent attribute gives no leaf, while an empty value is passed on as a leaf of size zero.
// Call this between begin and end of the element that the leaves belong to.
template <std::size_t count>
void write(std::string_view tag, const Attribute (&attributes)[count], AtomWriter* atoms) {
  for (const Attribute& attribute : attributes) {
    const auto value = findTagParameter(tag, attribute.name);
    if (!value) continue;
    const std::string text = attribute.isDecoded ? percentDecoded(*value) : std::string(*value);
    atoms->leaf(attribute.atom, 1, text.data(), text.size());
  }
}

// The container is handed over only after its children are in. On failure it stays with its owner
// here, and the caller gets null.
OSErr makeContainer(const AtomWriter& atoms, KMAtomContainer* made) {
  OwnedContainer container;
  OSErr error = KMNewAtomContainer_priv(container.out());
  if (error == noErr) error = setAtomChildren(container, rootAtom, atoms);
  *made = error == noErr ? container.release() : nullptr;
  return error;
}

bool isBlank(char character) { return character == ' ' || character == '\r' || character == '\t'; }
// The underscore has to count: it keeps a search for name from stopping inside display_name.
bool isInName(char character) {
  return (character >= '0' && character <= '9') || (character >= 'A' && character <= 'Z') ||
         (character >= 'a' && character <= 'z') || character == '_';
}

}  // namespace

std::optional<std::string_view> extractTagText(std::string_view text, std::size_t* offset,
                                               std::string_view startTag, std::string_view endTag,
                                               bool whole) {
  const std::size_t start = findIgnoringCase(text, startTag, offset ? *offset : 0);
  if (start == text.npos) return {};
  // The end is sought behind the start tag. With a start tag of 8 characters at 10 and an end tag
  // of 10 at 50, inside is 18 and behind is 60: whole gives 10 to 59, otherwise 18 to 49. If
  // either tag is missing, the offset stays as it was.
  const std::size_t inside = start + startTag.size(), end = findIgnoringCase(text, endTag, inside);
  if (end == text.npos) return {};
  const std::size_t behind = end + endTag.size();
  if (offset) *offset = behind;
  return whole ? text.substr(start, behind - start) : text.substr(inside, end - inside);
}

std::optional<std::string_view> findTagParameter(std::string_view tag, std::string_view name) {
  // A hit counts when no name character stands before it and an equals sign follows, with blanks
  // allowed around that sign. Otherwise the search goes on behind the hit.
  for (std::size_t place = 0; (place = findIgnoringCase(tag, name, place)) != tag.npos;) {
    const bool isEndOfOther = place > 0 && isInName(tag[place - 1]);
    place += name.size();
    std::size_t next = place;
    const auto skipBlanks = [&] {
      while (next < tag.size() && isBlank(tag[next])) ++next;
    };
    skipBlanks();
    if (isEndOfOther || next >= tag.size() || tag[next] != '=') continue;
    ++next;
    skipBlanks();
    const bool isQuoted = next < tag.size() && tag[next] == '"';
    if (isQuoted) ++next;
    // A quoted value runs to the next quote and so may hold spaces. A value whose end is not found
    // counts as absent.
    const std::size_t end = tag.find(isQuoted ? '"' : ' ', next);
    if (end == tag.npos) return {};
    return tag.substr(next, end - next);
  }
  return {};
}

bool isPageForPeople(std::string_view list) {
  return findIgnoringCase(list, "<html") != list.npos && findIgnoringCase(list, "<package") == list.npos;
}

OSErr getPackageTagsAsAtomContainer(std::string_view list, KMAtomContainer* packages) {
  *packages = nullptr;
  // Growing the tree may throw for want of memory. The result is null before that, so the caller
  // finds null then too.
  return withoutExceptions([&] {
    AtomWriter atoms;
    std::size_t offset = 0;
    KMAtomID id = 0;
    while (const auto package = extractTagText(list, &offset, "<package", "</package>", true)) {
      // The offset is behind this package already, so skipping it moves on. IDs rise only for
      // packages that are kept, hence 1, 2, 3 without gaps.
      if (!hasWhatIsNeeded(*package, packageAttributes)) continue;
      atoms.begin('pckg', ++id);
      write(*package, packageAttributes, &atoms);
      std::size_t inPackage = 0;
      KMAtomID fileID = 0;
      while (const auto file = extractTagText(*package, &inPackage, "<file", ">", true)) {
        if (!hasWhatIsNeeded(*file, fileAttributes)) continue;
        atoms.begin('file', ++fileID);
        write(*file, fileAttributes, &atoms);
        atoms.end();
      }
      atoms.end();
    }
    return makeContainer(atoms, packages);
  });
}

OSErr getPackageFSSpecAsAtomContainer(Handle specs, KMAtomContainer* packages) {
  *packages = nullptr;
  return withoutExceptions([&] {
    AtomWriter atoms;
    KMAtomID id = 0;
    const std::string_view all = bytesIn(specs);
    // The whole record must fit, so a rest shorter than an FSSpec is ignored.
    for (std::size_t place = 0; place + sizeof(FSSpec) <= all.size(); place += sizeof(FSSpec)) {
      atoms.begin('pckg', ++id);
      atoms.leaf('spec', 1, all.data() + place, sizeof(FSSpec));
      atoms.end();
    }
    return makeContainer(atoms, packages);
  });
}

bool getAtomText(KMAtomContainer container, KMAtom parent, KMAtomType type, std::size_t longest,
                 std::string* text) {
  const KMAtom atom = KMFindChildByID_priv(container, parent, type, 1, nullptr);
  std::int32_t size = 0;
  void* data = nullptr;
  if (!atom || KMGetAtomDataPtr_priv(container, atom, &size, &data) != noErr) return false;
  // The sign is tested before the cast, because a negative size would become a huge unsigned one.
  // The caller's text changes only on success.
  if (size < 0 || static_cast<std::size_t>(size) > longest) return false;
  text->assign(static_cast<const char*>(data), static_cast<std::size_t>(size));
  return true;
}

KMAtom findPackageAtomByName(ConstStr255Param wanted, KMAtomContainer packages, KMAtom parent) {
  const AtomView view(packages);
  for (const KMAtom package : AtomChildren(view, parent)) {
    std::string text;
    Str255 name;
    // A Str255 holds at most 255 bytes. A longer name is passed over, not cut, since a cut one
    // could equal a different name.
    if (view.at(package).type != 'pckg' || !getAtomText(packages, package, 'pnam', 255, &text)) continue;
    copyText(text, name);
    if (EqualString(name, wanted, false, false)) return package;
  }
  return 0;
}
