// Writing a file anew: beside the old one, which it replaces only when all of it is on the disk. So whoever
// reads sees the old file or the new one, and an error or a crash leaves the old one as it was.
#pragma once

#include <string>
#include <string_view>

#include "host/errors.h"
#include "host/files/descriptor.h"

class Replacement {
 public:
  // Begins the new file, with the owner and permissions of the file `like`, or else of the old one, when
  // there is one. Of a link, what it leads to is replaced, or the link itself when it is not to be followed.
  [[nodiscard]] OSErr begin(const std::string& path, bool followLink = true, const std::string& like = {});
  [[nodiscard]] OSErr write(std::string_view bytes);
  [[nodiscard]] OSErr takePlace();

  // Where the new file lies until then.
  const std::string& path() const { return path_; }

  // What is secret is for its owner only, whoever could read the old file.
  explicit Replacement(bool isSecret = false) : isSecret_(isSecret) {}
  ~Replacement();
  Replacement(const Replacement&) = delete;
  Replacement& operator=(const Replacement&) = delete;

 private:
  const bool isSecret_;
  std::string target_, path_;
  Descriptor file_;
};
