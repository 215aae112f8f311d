#include "foundation/declared_types.h"

#include <algorithm>

#include "foundation/atom_view.h"
#include "host/pascal_text.h"

namespace {

bool hasExtension(std::string_view list, std::string_view extension) {
  while (!list.empty()) {
    const std::size_t end = std::min(list.find(','), list.size());
    if (isSameText(list.substr(0, end), extension)) return true;
    list.remove_prefix(std::min(end + 1, list.size()));
  }
  return false;
}

}  // namespace

OSType findDeclared(KMAtomContainer declared, std::string_view mimeType, std::string_view extension,
                    MIMEParameters parameters) {
  const AtomView view(declared);
  for (const KMAtom atom : AtomChildren(view, rootAtom)) {
    const OSType kind = view.at(atom).type;
    const std::string_view text(view.contents(atom), static_cast<std::size_t>(view.contentsSize(atom)));
    const std::string_view type =
        parameters == MIMEParameters::mayFollow ? mimeType.substr(0, text.size()) : mimeType;
    if (kind == 'mime' && !text.empty() && isSameText(type, text)) return kind;
    if (kind == 'ext ' && !extension.empty() && hasExtension(text, extension)) return kind;
  }
  return 0;
}
