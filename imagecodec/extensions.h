// Walking through the extensions of an image description.
#pragma once

#include <optional>
#include <string_view>

#include "kinemo/image_descriptions.h"

// The head of an extension; the size counts it.
struct ExtensionHead {
  Big<std::int32_t> size;
  Big<OSType> type;
};
static_assert(sizeof(ExtensionHead) == 8);

// Goes from one extension to the next and ends before the first one that does not fit. The description must
// not change meanwhile.
class ExtensionWalk {
 public:
  explicit ExtensionWalk(ImageDescriptionHandle description);

  bool next();

  // Where the extension lies in the description, with its head.
  Size offset() const { return offset_; }
  Size size() const { return head().size; }
  OSType type() const { return head().type; }
  std::string_view data() const { return {bytes_ + offset_ + sizeof(ExtensionHead), dataSize()}; }

 private:
  const ExtensionHead& head() const { return *reinterpret_cast<const ExtensionHead*>(bytes_ + offset_); }
  std::size_t dataSize() const { return static_cast<std::size_t>(size()) - sizeof(ExtensionHead); }

  const char* bytes_;
  Size offset_ = 0, next_, end_;
};

// Where the extensions begin: behind the colour table, if there is one. -1 for a description that is cut off.
Size extensionStart(ImageDescriptionHandle description);

// The bytes of the first extension of a type, until the description changes.
std::optional<std::string_view> extensionData(ImageDescriptionHandle description, OSType type);

// Adds an extension with these bytes, or puts it in place of the first one of its type.
[[nodiscard]] OSErr addExtension(ImageDescriptionHandle description, OSType type, std::string_view bytes);
[[nodiscard]] OSErr replaceExtension(ImageDescriptionHandle description, OSType type, std::string_view bytes);
