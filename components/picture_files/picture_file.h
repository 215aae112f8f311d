// Files with one picture in them, and what the importer has to know of each kind.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "host/components.h"
#include "host/grevel/pictures.h"
#include "host/grevel/ports.h"
#include "host/grevel/worlds.h"
#include "kinemo/importers.h"
#include "referenced_data.h"
#include "shared/declared_types.h"

// Where in the data the file lies.
struct FilePart {
  DataReader& reader;
  std::int64_t start, end;

  std::int64_t size() const { return end - start; }
  [[nodiscard]] OSErr read(std::int64_t offset, void* to, std::int64_t count) const {
    return offset < 0 || count < 0 || count > size() || offset > size() - count
               ? OSErr{eofErr}
               : reader.read(start + offset, to, count);
  }
};

struct PictureFormat {
  // Looks at the file's head. An error: this is none of its kind.
  OSErr (*getFrame)(const FilePart& file, Rect* frame);
  // One of them: files of pixels need not be recorded to be drawn.
  OSErr (*readPicture)(const FilePart& file, OwnedHandle* picture);
  OSErr (*readPixels)(const FilePart& file, GWorldPtr* world);
  std::span<const DeclaredType> types;
};

// 512 bytes that belong to the program that wrote the file, then a picture.
inline constexpr std::int64_t fileHeadSize = 512;
extern const PictureFormat pictureFiles;
// Uncompressed images of any depth.
extern const PictureFormat taggedFiles;

// Each kind needs a function of its own, since a component cannot ask which one it is.
[[nodiscard]] OSErr openImporter(ComponentInstance instance, const PictureFormat& format);
std::vector<ComponentOperation> importerOperations(ComponentOperation opening);
template <const PictureFormat& format>
[[nodiscard]] OSErr openImporterOf(Word, ComponentInstance instance) {
  return openImporter(instance, format);
}
template <const PictureFormat& format>
std::span<const ComponentOperation> importerOperations() {
  static const auto& all = *new std::vector(  // for as long as the program runs
      importerOperations({openComponentSelector, receiveCall<openImporterOf<format>>}));
  return all;
}
std::span<const ComponentOperation> exporterOperations();
