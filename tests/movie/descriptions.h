// Sample descriptions for tests.
#pragma once

#include "host/memory.h"
#include "kinemo/types.h"

// A description of samples that lie in one of the media's data references.
class Description {
 public:
  explicit Description(std::int16_t dataRefIndex = 1, OSType format = 'fmt ')
      : handle_(QRMemNewHandleClear(sizeof(SampleDescription))) {
    (*get())->size = sizeof(SampleDescription);
    (*get())->format = format;
    (*get())->dataRefIndex = dataRefIndex;
  }
  SampleDescriptionHandle get() const { return reinterpret_cast<SampleDescriptionHandle>(Handle{handle_}); }
  operator SampleDescriptionHandle() const { return get(); }
  const SampleDescription& operator*() const { return **get(); }

 private:
  OwnedHandle handle_;
};
