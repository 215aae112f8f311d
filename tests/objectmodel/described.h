// What a program finds that knows only the headers and what an object says of itself.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "host/mirel/dictionary.h"
#include "kinemo/objects.h"

// Reads every property and sets it to the same value again, all in the type that it is described with.
void expectPropertiesAsDescribed(KMObjectToken object);

// Listens to every notification that the object describes.
class DescribedNotifications {
 public:
  explicit DescribedNotifications(KMObjectToken object);
  ~DescribedNotifications();

  // How often each was heard, by its name: those of which one came without what it is described with have "!".
  std::map<std::string, int> heard;

 private:
  static std::int32_t hear(ComponentMessage message, OSType messageClass, OSType id, std::uint32_t,
                           Word listener);
  MRDictionaryRef all_ = nullptr;
  std::vector<KMMessageHandlerRef> handlers_;
};
