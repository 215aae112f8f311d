// How a request for a property of a movie finds its answer.
#include "movie/movie_properties.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <memory>
#include <new>

#include "dataobjects/message.h"
#include "kinemo/object_messages.h"
#include "metadata/metadata.h"
#include "objectmodel/movie_properties/property.h"

namespace {

// ---- Who answers for them

const MovieProperty* findProperty(OSType id) {
  // The first match wins, so an id that stood in two tables would be answered by the table named
  // earlier here.
  for (const auto& properties : {playingProperties, stateProperties, contentProperties, timeProperties,
                                 placeProperties, soundProperties, identityProperties, panoramaProperties}) {
    for (const MovieProperty& property : properties) {
      if (property.id == id) return &property;
    }
  }
  return nullptr;
}

// GetProperty answers these ids in the class 'edit' only; in other classes they end as
// noSuchProperty before a table is searched.
bool isEditState(OSType id) {
  return id == 'cpy?' || id == 'cut?' || id == 'pst?' || id == 'clr?' || id == 'und?' || id == 'edit';
}

// Lends the movie's metadata to the call and releases it afterwards, whether the call succeeded or
// not. The call must not keep the context beyond its own return. When there is no context to be
// had, the call isn't made and that error is the answer.
template <typename Call>
OSErr askMetaData(Movie movie, Call call) {
  KMMetaDataContext metaData = nullptr;
  OSErr error = KMCopyMovieMetaData_priv(movie, &metaData);
  if (error != noErr) return error;
  error = call(metaData);
  KMMetaDataRelease_priv(metaData);
  return error;
}

// ---- What only the movie itself knows

OSErr CallToolboxGetProperty(Movie movie, OSType propertyClass, OSType property, ComponentMessage message) {
  ComponentPropertyInfo info{};
  OSErr error =
      KMGetMoviePropertyInfo_priv(movie, propertyClass, property, &info.type, &info.size, &info.flags);
  if (error != noErr) return error;
  if (!(info.flags & propertyIsReadable)) return noSuchProperty;
  // With room for a reference, so that there is one to look at whatever was delivered.
  const std::unique_ptr<std::byte[]> value(new (std::nothrow)
                                               std::byte[std::max<std::size_t>(info.size, sizeof(Word))]());
  if (!value) return memFullErr;
  // The toolbox may write back another size. The smaller of the two is passed on below, so that
  // the message doesn't read past what was asked for.
  std::uint32_t size = info.size;
  error = KMGetMovieProperty_priv(movie, propertyClass, property, info.size, value.get(), &size);
  if (error != noErr) return error;
  const std::uint32_t flags = info.flags & propertyIsObject ? std::uint32_t{coreObjectParameter} : 0;
  error = SetNamedComponentMessageParameter(message, 0, 'rslt', info.type, std::min(size, info.size),
                                            value.get(), replyParameter | flags);
  // The message has a hold or a copy of its own.
  if (info.flags & propertyIsRetained) {
    // This runs even if the parameter could not be set, since the reference from the toolbox has
    // to be let go of either way. Its type and the object flag decide how.
    letGoOfReference(info.type, info.flags & propertyIsObject, readValue<void*>(value.get()));
  }
  return error;
}

OSErr CallToolboxSetProperty(Movie movie, OSType propertyClass, OSType property, ComponentMessage message) {
  OSType type = 0;
  std::uint32_t flags = 0, size = 0;
  OSErr error = KMGetMoviePropertyInfo_priv(movie, propertyClass, property, &type, nullptr, &flags);
  if (error != noErr) return error;
  // The check comes before the message is read, so a property that can't be written gives
  // propertyIsReadOnly whatever 'data' holds.
  if (!(flags & propertyIsWritable)) return propertyIsReadOnly;
  // The type is known only at run time, hence a plain buffer aligned for any of them, with room
  // for 1024 bytes.
  alignas(std::max_align_t) std::array<std::byte, 1024> value{};
  error = GetNamedComponentMessageParameter(message, 0, 'data', type, value.size(), value.data(), nullptr,
                                            &size, 0);
  if (error != noErr) return error;
  // The size that the message delivered is passed on, not that of the buffer. The value is let go
  // of after the call, when the movie has had its use of it, and also when the movie refused it.
  error = KMSetMovieProperty_priv(movie, propertyClass, property, size, value.data());
  letGoOfReadParameter(message, 'data', type, value.data());
  return error;
}

}  // namespace

OSErr KMOMovieObject::GetProperty(OSType propertyClass, OSType property, ComponentMessage message) {
  OSErr error = noSuchProperty;
  // Metadata has the first word in its class. Only noSuchProperty lets the request go on to the
  // tables; other errors are final, as is success.
  if (propertyClass == 'meta') {
    error = askMetaData(movie_, [&](KMMetaDataContext metaData) {
      return KMGetMetaDataPropertyWithMessage('meta', property, message, metaData);
    });
    if (error != noSuchProperty) return error;
  }
  if (property == 'can?') {  // the property is named by the message
    // The id in the message takes the place of 'can?', and the rest of the method runs as if it
    // had been asked for. Class 'has?' with 'can?' and the data 'txt?' thus ends in the row for
    // 'txt?'. A second 'can?' inside is refused.
    error = getParameter(message, 'data', 'code', &property);
    if (error != noErr) return error;
    if (propertyClass != 'has?' || property == 'can?') return paramErr;
  }
  if (isEditState(property) && propertyClass != 'edit') return noSuchProperty;
  GetController();
  const MovieProperty* own = findProperty(property);
  // A row's answer is final, even noSuchProperty. A row without a getter counts as no row here,
  // and the request goes on to the generic object and then to the toolbox.
  if (own && own->get) return own->get(*this, property, message);
  error = KMOGenericObject::GetProperty(propertyClass, property, message);
  return error == noSuchProperty ? CallToolboxGetProperty(movie_, propertyClass, property, message) : error;
}

OSErr KMOMovieObject::SetProperty(OSType propertyClass, OSType property, ComponentMessage message) {
  OSErr error = noSuchProperty;
  if (propertyClass == 'meta') {
    error = askMetaData(movie_, [&](KMMetaDataContext metaData) {
      return KMSetMetaDataPropertyWithMessage('meta', property, message, metaData);
    });
    if (error != noSuchProperty) return error;
  }
  const MovieProperty* own = findProperty(property);
  // A row with a setter returns here, so it must itself tell of a change to the movie; the call at
  // the end is reached only by properties set further down.
  if (own && own->set) return own->set(*this, property, message);
  error = KMOGenericObject::SetProperty(propertyClass, property, message);
  if (error == noSuchProperty) error = CallToolboxSetProperty(movie_, propertyClass, property, message);
  if (property == 'apmd') TellMovieItHasBeenChanged(false);  // the movie may have another size now
  return error;
}
