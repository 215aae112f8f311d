// Sprites: images that move over a background, each with its own place, layer and way to mix.
//
// A sprite world puts them together in an offscreen world of the client's, the sprite layer, and copies what
// has changed from there to a port. Changes only mark what they touch; SpriteWorldIdle draws it. The ports
// that a world is made with stay the client's, and must live as long as the world.
//
// Every call answers paramErr for a world or a sprite that is not there, or no longer.
//
// Sprites in a movie are a track with a media of type 'sprt'; the sprite layer has the size of the track. A
// sample holds all that is seen while it lasts, and the next one begins anew. Its description has no fields of
// its own. It is an atom container (kinemo/atoms.h), all numbers big-endian, also those in tweens:
//   'back' 1  the background's colour, three 16-bit numbers; white when it is missing
//   'imag'    an image. Sprites name it by its index, clients also by its ID. In it: 'idsc' 1 its image
//             description, 'data' 1 the compressed image, 'name' 1 plain characters, optional
//   'sprt'    a sprite. Clients name it by its ID, or by its index. In it: 'name' 1, optional, and for each
//             SpriteProperty N that is not as usual 'prop' N, its value, or 'twen' N, a tween that moves it
//             (kinemo/tweens.h). The tween's time is the media's, from the beginning of the sample
// The values, what is usual, and the kinds of tween:
//   spriteMatrix        36 bytes, identity    matrix; point or fixed point, which only move the sprite
//   spriteVisible       16 bits, 1            short
//   spriteLayer         16 bits, 0            short
//   spriteGraphicsMode  the mode in 32 bits, the colour in three times 16; 64    mode and colour
//   spriteCanBeHit      16 bits, 1            none
//   spriteImageIndex    16 bits, 1            short
// A sprite whose image is missing or damaged is not seen; the others are. kinemo/calls/media_kinds.h has the
// calls that reach the sprites of a media while it is shown. What they set stays until the next sample begins.
#pragma once

#include "host/grevel/ports.h"
#include "host/matrix.h"
#include "kinemo/image_descriptions.h"
#include "kinemo/tweens.h"

using SpriteWorld = struct OpaqueSpriteWorld*;
using Sprite = struct OpaqueSprite*;

// A property's value is passed to SetSpriteProperty itself, as a number, or by its address (*).
// GetSpriteProperty writes it to where its caller says.
enum SpriteProperty : std::int16_t {
  spriteMatrix = 1,            // MatrixRecord *; from the image to the sprite layer
  spriteImageDescription = 2,  // ImageDescriptionHandle, which stays the client's; may be NULL
  spriteImageData = 3,         // the address of the compressed image, which stays the client's
  spriteVisible = 4,           // a byte
  spriteLayer = 5,             // 16 bits: sprites of lower layers lie in front
  spriteGraphicsMode = 6,      // TweenedMode *
  spriteImageDataSize = 7,     // 32 bits. A new image description makes it 0: not known
  spriteCanBeHit = 9,          // 16 bits
  spriteImageIndex = 100,      // 16 bits; only of sprites in a media, in place of 2, 3 and 7
};
// A part of the background: it is painted into the background port at once, and stays there when it moves or goes.
inline constexpr std::int16_t backgroundSpriteLayer = 32767;

enum SpriteWorldFlags : std::uint32_t {
  spriteWorldHighQuality = 0x4,
  // Sprites that change by themselves are drawn again when the flag goes, not at every idle.
  spriteWorldCollectsChanges = 0x8,
  spriteWorldHidden = 0x10,
  spriteWorldFlushesLater = 0x20,  // what is drawn in a window need not show at once
};

enum SpriteWorldIdleFlags : std::uint32_t {
  spriteWorldOnlyComposes = 0x1,  // it leaves the destination as it is
  spriteWorldOnlyTells = 0x2,     // whether it needs drawing
};
enum SpriteWorldAnswers : std::uint32_t {
  spriteWorldDrew = 0x1,
  spriteWorldNeedsDrawing = 0x2,
};

// Where a sprite can be hit.
enum SpriteHitTestFlags : std::uint32_t {
  spriteHitBounds = 0x1,
  spriteHitImage = 0x2,           // only what the image shows, if its codec knows
  spriteHitInvisible = 0x4,       // invisible ones too
  spriteHitInDestination = 0x10,  // the point is the destination's, not the sprite layer's
  spriteHitAll = 0x20,            // also those that cannot be hit
};

extern "C" {

// Either a background colour or a background port is needed. The port must have the size and depth of the
// sprite layer (otherSpriteBackground); it is painted with the colour, or black, and the client draws in it
// afterwards.
OSErr NewSpriteWorld(SpriteWorld* world, GWorldPtr destination, GWorldPtr spriteLayer,
                     const RGBColor* backgroundColor, GWorldPtr background);
void DisposeSpriteWorld(SpriteWorld world);  // with all of its sprites

// NULL stands for the identity.
OSErr SetSpriteWorldMatrix(SpriteWorld world, const MatrixRecord* matrix);
// Limits what is drawn of the destination; the region is copied. NULL: no limit.
OSErr SetSpriteWorldClip(SpriteWorld world, RgnHandle clip);
// How the sprite layer comes to the destination. NULL leaves the colour as it is.
OSErr SetSpriteWorldGraphicsMode(SpriteWorld world, std::int32_t mode, const RGBColor* color);
// Sets the SpriteWorldFlags that the mask selects.
OSErr SetSpriteWorldFlags(SpriteWorld world, std::uint32_t flags, std::uint32_t mask);

// Something else was drawn there. The rectangle counts from the sprite layer's corner; NULL is all.
OSErr InvalidateSpriteWorld(SpriteWorld world, const Rect* area);

// Draws what has changed. `answer`, which may be NULL, receives SpriteWorldAnswers: a world that still needs
// drawing has a sprite that changes by itself.
OSErr SpriteWorldIdle(SpriteWorld world, std::uint32_t flags, std::uint32_t* answer);

// A description comes with data and data with a description. Without a codec for it the sprite has no image.
OSErr NewSprite(Sprite* sprite, SpriteWorld world, ImageDescriptionHandle description, const void* data,
                const MatrixRecord* matrix, bool visible, std::int16_t layer);
void DisposeSprite(Sprite sprite);
void DisposeAllSprites(SpriteWorld world);
// noSpriteProperty: there is no such property.
OSErr SetSpriteProperty(Sprite sprite, std::int16_t property, Word value);
OSErr GetSpriteProperty(Sprite sprite, std::int16_t property, void* value);
// The image is another one now, in the same place.
void InvalidateSprite(Sprite sprite);

// The flags must say what counts: the bounds or the image.
OSErr SpriteHitTest(Sprite sprite, std::uint32_t flags, Point where, bool* hit);
// The sprite in front there, or NULL. The point is the destination's.
OSErr SpriteWorldHitTest(SpriteWorld world, std::uint32_t flags, Point where, Sprite* sprite);

}  // extern "C"
