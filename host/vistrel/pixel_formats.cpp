/*
 * A constant table tells where each known pixel format keeps its numbers, and three small
 * functions look into it. A row gives a format's code, the kind of its numbers, the words they lie
 * in, the pixels and bytes of a block, and then the bits and places of each part. In '2vuy', for
 * example, two pixels share four bytes: their brightness starts at bits 8 and 24, and the blue and
 * red at bits 0 and 16 count for both. Nothing changes the table at run time, so readers need no
 * lock.
 */
#include "host/pixel_formats.h"

namespace {

using enum PixelKind;
using enum PixelWords;
using enum PixelRange;

// Stands in the alpha column of formats without alpha. The parts are told apart by their position
// in a row, so leaving the column out would turn red or brightness into alpha.
constexpr PixelPart none;

// clang-format off
constexpr PixelFormat formats[] = {
    //                     pixels  bytes    alpha        red          green        blue
    {32,     colors, bytes,    1, {{{4}}}, {{{8, {0}},   {8, {8}},    {8, {16}},   {8, {24}}}}},
    {'BGRA', colors, bytes,    1, {{{4}}}, {{{8, {24}},  {8, {16}},   {8, {8}},    {8, {0}}}}},
    {'b64a', colors, big16,    1, {{{8}}}, {{{16, {0}},  {16, {16}},  {16, {32}},  {16, {48}}}}},
    {'RGBA', colors, bytes,    1, {{{4}}}, {{{8, {24}},  {8, {0}},    {8, {8}},    {8, {16}}}}},
    {'ABGR', colors, bytes,    1, {{{4}}}, {{{8, {0}},   {8, {24}},   {8, {16}},   {8, {8}}}}},
    {24,     colors, bytes,    1, {{{3}}}, {{none,       {8, {0}},    {8, {8}},    {8, {16}}}}},
    {'24BG', colors, bytes,    1, {{{3}}}, {{none,       {8, {16}},   {8, {8}},    {8, {0}}}}},
    {'b48r', colors, big16,    1, {{{6}}}, {{none,       {16, {0}},   {16, {16}},  {16, {32}}}}},
    {16,     colors, big16,    1, {{{2}}}, {{none,       {5, {10}},   {5, {5}},    {5, {0}}}}},
    {'L555', colors, little16, 1, {{{2}}}, {{none,       {5, {10}},   {5, {5}},    {5, {0}}}}},
    {'5551', colors, little16, 1, {{{2}}}, {{{1, {0}},   {5, {11}},   {5, {6}},    {5, {1}}}}},
    {'L565', colors, little16, 1, {{{2}}}, {{none,       {5, {11}},   {6, {5}},    {5, {0}}}}},
    {'B565', colors, big16,    1, {{{2}}}, {{none,       {5, {11}},   {6, {5}},    {5, {0}}}}},
    //                                      alpha        grey
    {'b32a', greys,  big16,    1, {{{4}}}, {{{16, {16}}, {16, {0}}}}},
    {'b16g', greys,  big16,    1, {{{2}}}, {{none,       {16, {0}}}}},
    //                                      alpha        brightness   blue         red
    {'2vuy', video,  bytes,    2, {{{4}}}, {{none,       {8, {8, 24}}, {8, {0}, 2}, {8, {16}, 2}}}},
    {'yuvs', video,  bytes,    2, {{{4}}}, {{none,       {8, {0, 16}}, {8, {8}, 2}, {8, {24}, 2}}}},
    {'a2vy', video,  bytes,    2, {{{4}, {2}}},
                                           {{{8, {0, 8}, 1, 1}, {8, {8, 24}}, {8, {0}, 2}, {8, {16}, 2}}}},
    {'r408', video,  bytes,    1, {{{4}}}, {{{8, {0}},   {8, {8}, 1, 0, fromZero}, {8, {16}}, {8, {24}}}}},
    {'v408', video,  bytes,    1, {{{4}}}, {{{8, {24}, 1, 0, likeVideo}, {8, {8}}, {8, {0}}, {8, {16}}}}},
    {'v210', video,  little32, 6, {{{16}}},
                     {{none, {10, {10, 32, 52, 74, 96, 116}}, {10, {0, 42, 84}, 2}, {10, {20, 64, 106}, 2}}}, 128},
    {'v216', video,  little16, 2, {{{8}}}, {{none,       {16, {16, 48}}, {16, {0}, 2}, {16, {32}, 2}}}},
    {'yuvu', video,  bytes,    2, {{{4}}},
                     {{none, {8, {0, 16}}, {8, {8}, 2, 0, aroundZero}, {8, {24}, 2, 0, aroundZero}}}},
    {'yuv2', video,  bytes,    2, {{{4}}},
                     {{none, {8, {0, 16}}, {8, {8}, 2, 0, aroundZero}, {8, {24}, 2, 0, aroundZero}}}},
    {'v308', video,  bytes,    1, {{{3}}}, {{none,       {8, {8}},    {8, {16}},   {8, {0}}}}},
    {'v410', video,  little32, 1, {{{4}}}, {{none,       {10, {12}},  {10, {2}},   {10, {22}}}}},
    {'y420', video,  bytes,    2, {{{2}, {1, 2}, {1, 2}}},
                                           {{none,       {8, {0, 8}}, {8, {0}, 2, 1}, {8, {0}, 2, 2}}}},
};
// clang-format on

}  // namespace

// The span points into the constant table itself, so it stays valid as long as the program runs.
std::span<const PixelFormat> pixelFormats() { return formats; }

// Looks through the table from the top and gives a pointer into it, which the caller must not
// free. A code without a row gives nullptr, so test the result before use. Plain depths such as 32
// and codes of four characters are found in the same way.
const PixelFormat* findPixelFormat(OSType code) {
  const auto* const found = std::find_if(std::begin(formats), std::end(formats),
                                         [&](const PixelFormat& format) { return format.code == code; });
  return found == std::end(formats) ? nullptr : found;
}

// An unknown code counts as not video, just like colours and greys, so false doesn't prove that
// the format exists.
bool isVideoFormat(OSType code) {
  const PixelFormat* const format = findPixelFormat(code);
  return format && format->kind == video;
}
