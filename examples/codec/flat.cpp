// A codec for pictures of one colour. Their data, of the type 'flat', is three bytes long: red, green and
// blue.
//
// As a shared object in ~/.local/lib/halden/Components it serves every program of this user. film.cpp beside
// this file makes a movie with such pictures.
#include <host/components.h>
#include <host/grevel.h>
#include <kinemo/calls/image_codec.h>
#include <kinemo/codec_parameters.h>

namespace {

// Before the first picture: what the codec draws into.
OSErr prepare(Word, CodecDecompressParams* parameters) {
  parameters->capabilities->wantedPixelSize = 32;
  return noErr;
}

// The current port is where the picture goes.
OSErr draw(Word, CodecDecompressParams* parameters) {
  const auto level = [&](int i) {
    return static_cast<std::uint16_t>(static_cast<std::uint8_t>(parameters->data[i]) * 0x101);
  };
  const RGBColor color{level(0), level(1), level(2)};
  RGBForeColor(&color);
  PaintRect(&parameters->destinationRect);
  return noErr;
}

constexpr ComponentOperation operations[] = {{ImageCodecPreDecompressSelector, receiveCall<prepare>},
                                             {ImageCodecBandDecompressSelector, receiveCall<draw>}};
// Type, subtype, maker and flags; version, name and what it does.
const ComponentRegistration codec{
    {'imdc', 'flat', 'demo', componentIsThreadSafe, 0}, 1, "One Colour", operations, {}};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = 1;
  return &codec;
}
