// Sound at other rates, and sums of sounds.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <numeric>

#include "host/fixed.h"
#include "host/lasting.h"
#include "host/sound_samples.h"

namespace {

// Several samples at once, on every machine.
using Four = float __attribute__((vector_size(16)));
void load(const float* from, Four* four) { std::memcpy(four, from, sizeof *four); }

constexpr std::uint32_t fractions = 256;
constexpr double pi = 3.14159265358979323846, lobes = 16;

// The window that ends the weights (Kaiser's), from 0 in the middle to 1 at its end.
double windowAt(double position) {
  constexpr auto bessel = [](double x) {
    double sum = 1, term = 1;
    for (int i = 1; i < 30; ++i) sum += term *= x * x / (4.0 * i * i);
    return sum;
  };
  constexpr double sharpness = 8, middle = bessel(sharpness);
  return position >= 1 ? 0 : bessel(sharpness * std::sqrt(1 - position * position)) / middle;
}

using Weights = std::vector<float>;

Weights makeWeights(double width, std::uint32_t reach) {
  constexpr double highestFrequency = 0.95;  // of those that the slower rate can hold
  const std::uint32_t count = 2 * reach;
  Weights all(std::size_t{fractions + 1} * count);
  std::vector<double> exact(count);
  for (std::uint32_t fraction = 0; fraction <= fractions; ++fraction) {
    float* const weights = all.data() + std::size_t{fraction} * count;
    double sum = 0;
    for (std::uint32_t i = 0; i < count; ++i) {
      const double distance =
          (static_cast<double>(i) - (reach - 1) - static_cast<double>(fraction) / fractions);
      const double x = distance * pi * highestFrequency / width;
      exact[i] = (x == 0 ? 1 : sineOf(x) / x) * windowAt(std::abs(distance) / reach);
      sum += exact[i];
    }
    for (std::uint32_t i = 0; i < count; ++i) weights[i] = static_cast<float>(exact[i] / sum);
  }
  return all;
}

// They take a millisecond or more to make, and a film can have thousands of sounds of one rate.
std::shared_ptr<const Weights> sharedWeights(double width, std::uint32_t reach) {
  struct Known {
    std::mutex mutex;
    std::map<double, std::weak_ptr<const Weights>> weights;
  };
  static Lasting<Known> known;
  const std::lock_guard lock(known->mutex);
  std::erase_if(known->weights, [](const auto& each) { return each.second.expired(); });
  std::weak_ptr<const Weights>& place = known->weights[width];
  std::shared_ptr<const Weights> weights = place.lock();
  if (!weights) place = weights = std::make_shared<const Weights>(makeWeights(width, reach));
  return weights;
}

}  // namespace

void AudioAddSamples(float* to, const float* from, std::uint32_t count, float gain) {
  std::uint32_t i = 0;
  for (; i + 4 <= count; i += 4) {
    Four sum, added;
    load(to + i, &sum);
    load(from + i, &added);
    sum += added * gain;
    std::memcpy(to + i, &sum, sizeof sum);
  }
  for (; i < count; ++i) to[i] += from[i] * gain;
}

AudioRateRatio::AudioRateRatio(double fromRate, double toRate) {
  // To a thousandth of a hertz.
  const auto whole = [](double rate) { return std::llround(std::clamp(rate, 1.0, 1e6) * 1000); };
  from_ = whole(fromRate);
  to_ = whole(toRate);
  const std::int64_t divisor = std::gcd(from_, to_);
  from_ /= divisor;
  to_ /= divisor;
}

AudioRateRatio::Place AudioRateRatio::place(std::int64_t sample) const {
  if (isOne()) return {sample, 0};
  // In two parts, so that no product becomes too large.
  const std::int64_t rounds = sample / to_, rest = sample % to_ * from_;
  std::int64_t place = rest / to_, left = rest % to_;
  if (left < 0) {
    --place;
    left += to_;
  }
  return {rounds * from_ + place, static_cast<double>(left) / static_cast<double>(to_)};
}

AudioInterpolator::AudioInterpolator(double ratio) {
  // A slower rate holds fewer frequencies, and each weight covers more samples.
  const double width = std::clamp(ratio, 1.0, 16.0);
  reach_ = (static_cast<std::uint32_t>(std::ceil(lobes * width)) + 3) / 4 * 4;
  weights_ = sharedWeights(width, reach_);
}

float AudioInterpolator::at(const float* sample, double fraction) const {
  const double place = fraction * fractions;
  const auto first = static_cast<std::uint32_t>(place);
  const auto between = static_cast<float>(place - first);
  const std::uint32_t count = 2 * reach_;
  const float* const weights = weights_->data() + std::size_t{first} * count;
  const float* const from = sample - (reach_ - 1);
  Four sum{}, next{};
  for (std::uint32_t i = 0; i < count; i += 4) {
    Four samples, weight, nextWeight;
    load(from + i, &samples);
    load(weights + i, &weight);
    load(weights + count + i, &nextWeight);
    sum += samples * weight;
    next += samples * nextWeight;
  }
  sum += (next - sum) * between;
  return sum[0] + sum[1] + sum[2] + sum[3];
}
