#include "converter.h"

#include "invented_codecs.h"

namespace {

Converter converter;

OSErr prepare(Word, CodecDecompressParams* parameters) {
  *parameters->capabilities = converter.can;
  return noErr;
}

OSErr draw(Word, CodecDecompressParams* parameters) {
  ++converter.drawn;
  converter.last = *parameters;
  if (converter.answer != noErr) return converter.answer;
  const PixMap& map = parameters->destination;
  const Rect &to = parameters->destinationRect, &from = parameters->sourceRect;
  MatrixRecord inverse;
  InverseMatrix(parameters->matrix, &inverse);
  const std::int32_t rowBytes = parameters->dataSize / (*parameters->description)->height;
  Rect area;
  SectRect(&to, &map.bounds, &area);
  for (int v = area.top; v < area.bottom; ++v) {
    for (int h = area.left; h < area.right; ++h) {
      if (const BitMap* mask = parameters->maskBits) {
        const int column = h - to.left, row = v - to.top;
        if (!(mask->baseAddr[row * mask->rowBytes + column / 8] << column % 8 & 0x80)) continue;
      }
      FixedPoint point{(h << 16) + 0x8000, (v << 16) + 0x8000};
      TransformFixedPoints(&inverse, &point, 1);
      const int x = point.x >> 16, y = point.y >> 16;
      if (x < from.left || x >= from.right || y < from.top || y >= from.bottom) continue;
      const auto* row =
          reinterpret_cast<const Big<std::uint32_t>*>(parameters->data + std::ptrdiff_t{y} * rowBytes);
      char* const rows = map.baseAddr + std::ptrdiff_t{v - map.bounds.top} * KMGetPixMapPtrRowBytes(&map);
      reinterpret_cast<Big<std::uint32_t>*>(rows)[h - map.bounds.left] = ~row[x];
    }
  }
  return noErr;
}

OSErr makeWorld(Word, CodecDecompressParams* parameters, GWorldPtr* world, Word) {
  if (!converter.makesWorlds) return codecCannotDoIt;
  ++converter.worlds;
  const ImageDescription& image = **parameters->description;
  const Rect bounds{0, 0, image.height, image.width};
  return KMNewGWorld(world, invertedFormat, &bounds, nullptr, nullptr, 0);
}
OSErr disposeWorld(Word, GWorldPtr world) {
  --converter.worlds;
  DisposeGWorld(world);
  return noErr;
}

constexpr ComponentOperation operations[] = {
    {ImageCodecPreDecompressSelector, receiveCall<prepare>},
    {ImageCodecBandDecompressSelector, receiveCall<draw>},
    {ImageCodecNewImageGWorldSelector, receiveCall<makeWorld>},
    {ImageCodecDisposeImageGWorldSelector, receiveCall<disposeWorld>},
};

}  // namespace

Converter& addConverter(bool describesItself) {
  static const std::string abilities = characterization(
      {{{invertedFormat, 0}, {32}, 1000, 0x3FFFFF, atom('clip', words({4})) + atom('sxtr', words({1}))}});
  const ComponentResource resource{'ccha', 1, abilities};
  const std::span<const ComponentResource> resources(&resource, describesItself ? 1 : 0);
  ICMPixelFormatInfo info{.size = sizeof info, .bitsPerPixel = {32}};
  ICMSetPixelFormatInfo(invertedFormat, &info);
  converter.component =
      RegisterComponent({{'imdc', invertedFormat, 'test', 0, 0}, 1, "Converter", operations, resources});
  return converter;
}
