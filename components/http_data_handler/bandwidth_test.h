// Telling a client how fast its data arrives.
#pragma once

#include <optional>

#include "download.h"
#include "kinemo/bandwidth_tests.h"

class BandwidthTest {
 public:
  // Takes the place of the one before; NULL ends it.
  void set(const BandwidthTestParameters* parameters) {
    parameters_ = parameters ? std::optional(*parameters) : std::nullopt;
  }
  // Calls the client once, when enough has come to tell. True: it was called, and may have disposed of this.
  bool tell(const Download& download);

 private:
  std::optional<BandwidthTestParameters> parameters_;
};
