// What an effect is: its parameters, and how it makes a picture of others.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "host/grevel.h"
#include "kinemo/atoms.h"

struct EffectParameter {
  enum Kind : OSType { number = 'fixd', color = 'colr', choice = 'enum' };
  const char* name;
  Kind kind;
  double least, most, usual;
  std::span<const char* const> choices = {};
};

// 32-bit pixels in memory, 0xAARRGGBB.
struct Frame {
  int width = 0, height = 0;
  std::vector<std::uint32_t> pixels;
};

// A parameter's value in a container; `usual`, and black, when there is none.
double numberIn(KMAtomContainer parameters, std::int32_t id, double usual);
RGBColor colorIn(KMAtomContainer parameters, std::int32_t id);

// The values of one frame.
class Values {
 public:
  Values(KMAtomContainer parameters, std::span<const EffectParameter> known, double progress)
      : parameters_(parameters), known_(known), progress(progress) {}

  double number(std::int16_t id) const;  // from 1 on
  RGBColor color(std::int16_t id) const;

 private:
  const KMAtomContainer parameters_;
  const std::span<const EffectParameter> known_;

 public:
  const double progress;  // of a transition, from 0 to 1
};

struct EffectKind {
  OSType type;
  const char *name, *description;
  int sources;
  OSType minorClass;
  std::span<const EffectParameter> parameters;
  // All pictures have the same size.
  void (*render)(std::span<const Frame> from, const Values& values, Frame* to);
};

extern const EffectKind blend, blur;

// What ImageCodecGetParameterList and ImageCodecGetParameterListHandle answer; see formats.md and the page
// about effects in kinemo/effects.h.
[[nodiscard]] OSErr describeParameters(const EffectKind& kind, KMAtomContainer* description);
std::string describeEffect(const EffectKind& kind);
