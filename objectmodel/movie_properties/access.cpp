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

// ---- What the properties are described as. Their answers may have another type.

enum Listed : std::uint8_t { always, withController, ofPanoramas, never };
struct Row {
  ComponentPropertyInfo info;
  Listed listed;
};

constexpr std::uint32_t readOnly = propertyIsReadable, writeOnly = propertyIsWritable,
                        readWrite = propertyIsReadable | propertyIsWritable, newHandle = propertyIsRetained,
                        newObject = propertyIsRetained | propertyIsObject;
constexpr std::uint32_t address = sizeof(void*), time = sizeof(TimeRecord);

// clang-format off
constexpr Row rows[] = {
    {{'nrml', 'balo', 'bool', 1, readWrite}, withController},
    {{'nrml', 'aclo', 'bool', 1, readWrite}, always},
    {{'nrml', 'play', 'bool', 1, readWrite}, always},
    {{'nrml', 'aqui', 'bool', 1, readWrite}, always},
    {{'nrml', 'badg', 'bool', 1, readWrite}, withController},
    {{'area', 'botm', 'long', 4, readWrite}, withController},
    {{'area', 'btrt', 'GVpt', 4, readWrite}, withController},
    {{'nrml', 'chmd', 'int8', 1, readWrite}, withController},
    {{'area', 'drct', 'gvrt', 8, readOnly}, always},
    {{'nrml', 'drag', 'bool', 1, readWrite}, withController},
    {{'time', 'dura', 'trcd', time, readOnly}, always},
    {{'time', 'ends', 'trcd', time, readWrite}, withController},
    {{'time', 'endt', 'trcd', time, readOnly}, withController},
    {{'expt', 'exps', 'mrdr', address, readOnly | newObject}, always},
    {{'nrml', 'fcse', 'bool', 1, readWrite}, always},
    {{'nrml', 'frev', 'bool', 1, readWrite}, always},
    {{'nrml', 'fwrp', 'bool', 1, readWrite}, always},
    {{'nrml', 'drty', 'bool', 1, readWrite}, always},
    {{'nrml', 'rsiz', 'bool', 1, writeOnly}, always},
    {{'area', 'hght', 'long', 4, readWrite}, always},
    {{'nrml', 'ID  ', 'ui32', 4, readOnly}, always},
    {{'nrml', 'isvr', 'bool', 1, readOnly}, always},
    {{'nrml', 'lang', 'long', 4, readWrite}, always},
    {{'area', 'left', 'long', 4, readWrite}, always},
    {{'nrml', 'load', 'long', 4, readOnly}, always},
    {{'area', 'loc ', 'GVpt', 4, readWrite}, always},
    {{'area', 'dims', 'GVpt', 4, readWrite}, always},
    {{'nrml', 'loop', 'bool', 1, readWrite}, withController},
    {{'nrml', 'paln', 'bool', 1, readWrite}, withController},
    {{'area', 'mtrx', 'matr', 36, readWrite}, always},
    {{'time', 'mtme', 'trcd', time, readOnly}, always},
    {{'nrml', 'mime', 'pstr', 256, readOnly}, always},
    {{'objt', 'clas', 'code', 4, readOnly}, always},
    {{'objt', 'scls', 'code', 4, readOnly}, always},
    {{'objt', 'tokn', 'mobj', 4, readOnly}, always},
    {{'objt', 'momy', 'mobj', 4, readOnly}, always},
    {{'nrml', 'psel', 'bool', 1, readWrite}, withController},
    {{'time', 'ptim', 'trcd', time, readWrite}, withController},
    {{'area', 'ploc', 'GVpt', 4, readWrite}, always},
    {{'nrml', 'prte', 'fixd', 4, readWrite}, always},
    {{'nrml', 'stts', 'cbuf', 0, readOnly}, always},
    {{'nrml', 'scod', 'shor', 2, readOnly}, always},
    {{'nrml', 'rate', 'fixd', 4, readWrite}, always},
    {{'area', 'rect', 'gvrt', 8, readWrite}, always},
    {{'area', 'rght', 'long', 4, readWrite}, always},
    {{'nrml', 'sall', 'bool', 1, readWrite}, withController},
    {{'time', 'sdur', 'trcd', time, readWrite}, withController},
    {{'nrml', 'size', 'comp', 8, readOnly}, always},
    {{'nrml', 'drat', 'long', 4, readOnly}, always},
    {{'time', 'strs', 'trcd', time, readWrite}, withController},
    {{'time', 'strt', 'trcd', time, readWrite}, withController},
    {{'time', 'time', 'trcd', time, readWrite}, always},
    {{'time', 'tscl', 'long', 4, readWrite}, always},
    {{'area', 'top ', 'long', 4, readWrite}, always},
    {{'area', 'topl', 'GVpt', 4, readWrite}, always},
    {{'nrml', 'url ', 'cbuf', 4, readOnly}, always},
    {{'nrml', 'clut', 'bool', 1, readWrite}, always},
    {{'area', 'widt', 'long', 4, readWrite}, always},
    {{'time', 'rrte', 'fixd', 4, readOnly}, always},
    {{'time', 'frte', 'fixd', 4, readOnly}, always},
    {{'has?', 'fst?', 'bool', 1, readOnly}, always},
    {{'has?', 'str?', 'bool', 1, readOnly}, always},
    {{'has?', 'lst?', 'bool', 1, readOnly}, always},
    {{'has?', 'sst?', 'bool', 1, readOnly}, always},
    {{'has?', 'loc?', 'bool', 1, readOnly}, always},
    {{'has?', 'dur?', 'bool', 1, readOnly}, always},
    {{'has?', 'fps?', 'bool', 1, readOnly}, always},
    {{'has?', 'can?', 'bool', 1, readOnly}, always},
    {{'has?', 'chp?', 'bool', 1, readOnly}, always},
    {{'has?', 'mgp?', 'bool', 1, readOnly}, always},
    {{'has?', 'vfr?', 'bool', 1, readOnly}, always},
    {{'has?', 'key?', 'bool', 1, readOnly}, always},
    {{'has?', 'skn?', 'bool', 1, readOnly}, always},
    {{'has?', 'stp?', 'bool', 1, readOnly}, always},
    {{'has?', 'nli?', 'bool', 1, readOnly}, always},
    {{'has?', 'svd?', 'bool', 1, readOnly}, always},
    {{'has?', 'lan?', 'bool', 1, readOnly}, always},
    {{'has?', 'ears', 'bool', 1, readOnly}, always},
    {{'has?', 'eyes', 'bool', 1, readOnly}, always},
    {{'has?', 'txt?', 'bool', 1, readOnly}, always},
    {{'has?', '?toy', 'bool', 1, readOnly}, always},
    {{'nrml', '?ply', 'bool', 1, readWrite}, always},
    {{'edit', 'keys', 'bool', 1, readWrite}, withController},
    {{'nrml', 'actv', 'bool', 1, readWrite}, always},
    {{'nrml', 'ppct', 'pict', address, readOnly | newHandle}, always},
    {{'nrml', 'cimg', 'pict', address, readOnly | newHandle}, always},
    {{'nrml', 'moov', 'hndl', address, readOnly | newHandle}, always},
    {{'kmvr', 'cnod', 'ui32', 4, readWrite}, ofPanoramas},
    {{'kmvr', 'dnod', 'ui32', 4, readOnly}, ofPanoramas},
    {{'kmvr', 'fov ', 'sing', 4, readWrite}, ofPanoramas},
    {{'kmvr', 'vrhs', 'bool', 1, readWrite}, ofPanoramas},
    {{'kmvr', 'pan ', 'sing', 4, readWrite}, ofPanoramas},
    {{'kmvr', 'tlt ', 'sing', 4, readWrite}, ofPanoramas},
    {{'kmvr', 'vrzr', 'sing', 4, readWrite}, ofPanoramas},
    {{'kmvr', 'vrps', 'sing', 4, readWrite}, ofPanoramas},
    {{'kmvr', 'fovn', 'sing', 4, readWrite}, ofPanoramas},
    {{'kmvr', 'fovx', 'sing', 4, readWrite}, ofPanoramas},
    {{'kmvr', 'tltn', 'sing', 4, readWrite}, ofPanoramas},
    {{'kmvr', 'tltx', 'sing', 4, readWrite}, ofPanoramas},
    {{'kmvr', 'pann', 'sing', 4, readWrite}, ofPanoramas},
    {{'kmvr', 'panx', 'sing', 4, readWrite}, ofPanoramas},
    {{'chap', 'clst', 'mrar', address, readOnly | newObject}, withController},
    {{'chap', 'curc', 'ui32', 4, readWrite}, withController},
    {{'audi', 'mute', 'bool', 1, readWrite}, always},
    {{'audi', 'pvol', 'shor', 2, readWrite}, always},
    {{'audi', 'volu', 'shor', 2, readWrite}, always},
    {{'audi', 'gain', 'sing', 4, readWrite}, always},
    {{'audi', 'bala', 'sing', 4, readWrite}, always},
    {{'audi', 'trbl', 'sing', 4, readWrite}, always},
    {{'audi', 'bass', 'sing', 4, readWrite}, always},
    {{'soun', 'strb', 'shor', 2, readWrite}, never},
    {{'soun', 'sbas', 'shor', 2, readWrite}, never},
    {{'meta', 'nam1', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'albm', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'meta', 'mrdr', address, readOnly | newObject}, always},
    {{'meta', 'metx', 'mrdr', address, readOnly | newObject}, always},
    {{'meta', 'arts', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'auth', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'cmmt', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'comp', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'cprt', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'desc', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'dtor', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'name', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'genr', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'href', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'info', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'next', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'orif', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'oris', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'perf', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'prod', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'soft', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'wrtr', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'udat', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'tnrs', 'mrty', address, readWrite | newObject}, always},
    {{'meta', 'mdta', 'mrty', address, readWrite | newObject}, always},
    {{'edit', 'edit', 'bool', 1, readWrite}, always},
    {{'edit', 'cpy?', 'bool', 1, readOnly}, always},
    {{'edit', 'cut?', 'bool', 1, readOnly}, always},
    {{'edit', 'pst?', 'bool', 1, readOnly}, always},
    {{'edit', 'clr?', 'bool', 1, readOnly}, always},
    {{'edit', 'und?', 'bool', 1, readOnly}, always},
    {{'intf', 'imsg', 'mrdr', address, readOnly | newObject}, always},
    {{'intf', 'inti', 'mrdr', address, readOnly | newObject}, always},
    {{'doms', 'dome', 'bool', 1, readWrite}, always},
    {{'doms', 'nsta', 'long', 4, readOnly}, always},
    {{'doms', 'rsta', 'long', 4, readOnly}, always},
    {{'time', 'tmcb', 'mrar', address, readWrite | newObject}, always},
};
// clang-format on

// ---- Who answers for them

const MovieProperty* findProperty(OSType id) {
  for (const auto& properties : {playingProperties, stateProperties, contentProperties, timeProperties,
                                 placeProperties, soundProperties, identityProperties, panoramaProperties}) {
    for (const MovieProperty& property : properties) {
      if (property.id == id) return &property;
    }
  }
  return nullptr;
}

bool isEditState(OSType id) {
  return id == 'cpy?' || id == 'cut?' || id == 'pst?' || id == 'clr?' || id == 'und?' || id == 'edit';
}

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
  std::uint32_t size = info.size;
  error = KMGetMovieProperty_priv(movie, propertyClass, property, info.size, value.get(), &size);
  if (error != noErr) return error;
  const std::uint32_t flags = info.flags & propertyIsObject ? std::uint32_t{coreObjectParameter} : 0;
  error = SetNamedComponentMessageParameter(message, 0, 'rslt', info.type, std::min(size, info.size),
                                            value.get(), replyParameter | flags);
  // The message has a hold or a copy of its own.
  if (info.flags & propertyIsRetained) {
    letGoOfReference(info.type, info.flags & propertyIsObject, readValue<void*>(value.get()));
  }
  return error;
}

OSErr CallToolboxSetProperty(Movie movie, OSType propertyClass, OSType property, ComponentMessage message) {
  OSType type = 0;
  std::uint32_t flags = 0, size = 0;
  OSErr error = KMGetMoviePropertyInfo_priv(movie, propertyClass, property, &type, nullptr, &flags);
  if (error != noErr) return error;
  if (!(flags & propertyIsWritable)) return propertyIsReadOnly;
  alignas(std::max_align_t) std::array<std::byte, 1024> value{};
  error = GetNamedComponentMessageParameter(message, 0, 'data', type, value.size(), value.data(), nullptr,
                                            &size, 0);
  if (error != noErr) return error;
  error = KMSetMovieProperty_priv(movie, propertyClass, property, size, value.data());
  letGoOfReadParameter(message, 'data', type, value.data());
  return error;
}

}  // namespace

std::vector<ComponentPropertyInfo> KMOMovieObject::GetPropertiesArray() const {
  std::vector<ComponentPropertyInfo> listed;
  for (const Row& row : rows) {
    if (row.listed == always || (row.listed == withController && controller_) ||
        (row.listed == ofPanoramas && panorama_)) {
      listed.push_back(row.info);
    }
  }
  return listed;
}

OSErr KMOMovieObject::GetProperty(OSType propertyClass, OSType property, ComponentMessage message) {
  OSErr error = noSuchProperty;
  if (propertyClass == 'meta') {
    error = askMetaData(movie_, [&](KMMetaDataContext metaData) {
      return KMGetMetaDataPropertyWithMessage('meta', property, message, metaData);
    });
    if (error != noSuchProperty) return error;
  }
  if (property == 'can?') {  // the property is named by the message
    error = getParameter(message, 'data', 'code', &property);
    if (error != noErr) return error;
    if (propertyClass != 'has?' || property == 'can?') return paramErr;
  }
  if (isEditState(property) && propertyClass != 'edit') return noSuchProperty;
  GetController();
  const MovieProperty* own = findProperty(property);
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
  if (own && own->set) return own->set(*this, property, message);
  error = KMOGenericObject::SetProperty(propertyClass, property, message);
  if (error == noSuchProperty) error = CallToolboxSetProperty(movie_, propertyClass, property, message);
  if (property == 'apmd') TellMovieItHasBeenChanged(false);  // the movie may have another size now
  return error;
}
