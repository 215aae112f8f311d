// MP3 keeps some bytes of a packet in those before it. Who hears a packet without these hears noise, or nothing for a while.
#pragma once

#include <string>

class PacketOfMP3 {
 public:
  explicit PacketOfMP3(std::string bytes);
  // How many bytes of it lie in packets before it.
  std::size_t missing() const { return missing_; }
  // What it can hold for itself and for later packets.
  std::string data() const { return bytes_.substr(dataPlace_); }
  // The same one with these bytes of packets before it, of which it takes the last. Empty when they have no room.
  std::string withAll(const std::string& before) const;

 private:
  unsigned bitsAt(std::size_t place, int count) const;

  std::string bytes_;
  std::size_t dataPlace_ = 0, missing_ = 0;
  std::size_t own_ = 0;  // how much data it needs itself
  bool isWholeRate_ = false, isMono_ = false;
};
