// A chapter of a movie as an object.
#pragma once

#include "objectmodel/tree/generic_object.h"

class KMOMovieObject;

class KMOChapterObject : public KMOGenericObject {
 public:
  KMOChapterObject(std::int32_t number, KMOMovieObject& movie);

  [[nodiscard]] OSErr GetProperty(OSType propertyClass, OSType property, ComponentMessage message) override;
  [[nodiscard]] OSErr SetProperty(OSType propertyClass, OSType property, ComponentMessage message) override;

 protected:
  const InterfaceDescription& description() const override;

 private:
  std::int32_t number_;  // from 1
  // Weak, because the movie holds its chapter objects by shared pointer in chapters_, and a strong
  // link back would keep both alive for good. It has to be locked before each use.
  std::weak_ptr<KMOGenericObject> movie_;
};
