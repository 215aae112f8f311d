// Component messages that reach a track as a scriptable object: its own properties and its metadata. What the
// track does not know goes on to its media handler.
#include <array>
#include <memory>
#include <new>

#include "dataobjects/message.h"
#include "dataobjects/parameters.h"
#include "host/mirel/owned.h"
#include "kinemo/messages.h"
#include "kinemo/object_messages.h"
#include "kinemo/properties.h"
#include "metadata/metadata.h"
#include "movie/properties/table.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/track_properties.h"
#include "objectmodel/track_interface.h"

namespace {

// A property as messages name it, in the parameter 'pspc'.
struct PropertyName {
  OSType propertyClass, property;
  bool operator==(const PropertyName&) const = default;
};

// What was found out about a request: the status of the reply, or that somebody else must answer.
struct Answer {
  bool isKnown;
  OSErr status;
};
constexpr Answer unknown{false, noErr};
// For operations that answer an error of their own when they do not know what is asked for.
Answer unless(OSErr error, OSErr unknownError) { return {error != unknownError, error}; }

template <typename Call>
Answer askMetaData(Track track, OSErr unknownError, Call call) {
  KMMetaDataContext metaData = nullptr;
  const OSErr error = KMCopyTrackMetaData_priv(track, &metaData);
  if (error != noErr) return {true, error};
  const Answer answer = unless(call(metaData), unknownError);
  KMMetaDataRelease_priv(metaData);
  return answer;
}

Answer listExporters(ComponentMessage message, Track track) {
  bool complete = false;
  if (getParameter(message, 'comp', 'bool', &complete) != noErr) complete = false;
  Owned<MRDictionaryRef> list;
  OSErr error = KMBuildListOfExportComponents((*track)->movie, track, 0, complete, list.out());
  if (error == noErr) error = setResult(message, 'mrdr', list);
  return unless(error, noSuchProperty);
}

Answer getOwnProperty(ComponentMessage message, Track track, PropertyName name) {
  PropertyInfo info{};
  OSErr error = KMGetTrackPropertyInfo_Internal(track, name.propertyClass, name.property, &info.type,
                                                &info.size, &info.flags, false);
  if (error != noErr) return unless(error, noSuchProperty);
  if (!(info.flags & propertyIsReadable)) return unknown;
  const std::unique_ptr<std::byte[]> value(new (std::nothrow) std::byte[info.size]);
  if (!value) return {true, memFullErr};
  error = KMGetTrackProperty(track, name.propertyClass, name.property, info.size, value.get(), nullptr);
  if (error != noErr) return unless(error, noSuchProperty);
  std::uint32_t flags = replyParameter;
  if (info.flags & propertyIsObject) flags |= coreObjectParameter;
  error = SetNamedComponentMessageParameter(message, 0, 'rslt', info.type, info.size, value.get(), flags);
  // The message has taken a reference of its own.
  if (info.flags & propertyIsRetained) MRRelease(*reinterpret_cast<MRTypeRef*>(value.get()));
  return unless(error, noSuchProperty);
}

// What every object answers, and what other objects of the program ask for.
Answer describeObject(ComponentMessage message, Track track, OSType property) {
  KMObjectToken movie{};
  switch (property) {
    case 'clas':
    case 'scls':
      return {true, setResult(message, 'code', OSType{'trak'})};
    case 'self':
      return {true, setResult(message, 'opaq', track)};
    case 'momy':
      if (const OSErr error = KMGetMovieObjectToken(&movie, (*track)->movie); error != noErr)
        return {true, error};
      return {true, setResult(message, 'mobj', movie)};
    default:
      return unknown;
  }
}

Answer getProperty(ComponentMessage message, Track track, PropertyName name) {
  if (name == PropertyName{'has?', 'can?'}) {
    OSType asked = 0;
    OSErr error = getParameter(message, 'data', 'code', &asked);
    if (error != noErr) return {true, error};
    if (asked == 'can?') return {true, paramErr};
    name.property = asked;
    error =
        SetNamedComponentMessageParameter(message, 0, 'pspc', 'pspc', sizeof name, &name, requestParameter);
    if (error != noErr) return {true, error};
  }
  Answer answer = unknown;
  if (name.propertyClass == 'objt') {
    answer = describeObject(message, track, name.property);
  } else if (name.propertyClass == 'meta') {
    answer = askMetaData(track, noSuchProperty, [&](KMMetaDataContext metaData) {
      return KMGetMetaDataPropertyWithMessage('meta', name.property, message, metaData);
    });
  } else if (name == PropertyName{'expt', 'exps'}) {
    answer = listExporters(message, track);
  } else if (name.propertyClass == 'intf' || name.propertyClass == 'pnfo') {
    answer = {true, describeTrack(message, track, name.propertyClass, name.property)};
  }
  return answer.isKnown ? answer : getOwnProperty(message, track, name);
}

Answer setProperty(ComponentMessage message, Track track, PropertyName name) {
  if (name.propertyClass == 'meta') {
    const Answer answer = askMetaData(track, noSuchProperty, [&](KMMetaDataContext metaData) {
      return KMSetMetaDataPropertyWithMessage('meta', name.property, message, metaData);
    });
    if (answer.isKnown) return answer;
  }
  PropertyInfo info{};
  OSErr error = KMGetTrackPropertyInfo_Internal(track, name.propertyClass, name.property, &info.type, nullptr,
                                                &info.flags, false);
  if (error != noErr) return unless(error, noSuchProperty);
  if (!(info.flags & propertyIsWritable)) return {true, propertyIsReadOnly};
  alignas(std::max_align_t) std::array<std::byte, 512> value{};
  std::uint32_t size = 0;
  error = GetNamedComponentMessageParameter(message, 0, 'data', info.type, value.size(), value.data(),
                                            nullptr, &size, 0);
  if (error != noErr) return unless(error, noSuchProperty);
  error = KMSetTrackProperty(track, name.propertyClass, name.property, size, value.data());
  letGoOfReadParameter(message, 'data', info.type, value.data());
  return unless(error, noSuchProperty);
}

Answer answerMessage(ComponentMessage message, OSType messageClass, OSType id, Track track) {
  if (messageClass == 'cmd ') {
    return askMetaData(track, unknownCommand, [&](KMMetaDataContext metaData) {
      return KMDoMetaDataCommandWithMessage(id, message, metaData);
    });
  }
  if (messageClass != 'prop') return unknown;
  PropertyName name{};
  const OSErr error = getParameter(message, 'pspc', 'pspc', &name);
  if (error != noErr) return {true, error};
  if (id == 'get ') return getProperty(message, track, name);
  if (id == 'set ') return setProperty(message, track, name);
  return {true, unknownCommand};
}

}  // namespace

std::int32_t KMTrackDispatchComponentMessage(ComponentMessage message, OSType messageClass, OSType id,
                                             std::uint32_t, Word refCon) {
  const auto track = refCon.to<Track>();
  const Answer answer = answerMessage(message, messageClass, id, track);
  if (answer.isKnown) {
    ReplyComponentMessage(message, 0, answer.status);
    return answer.status;
  }
  ComponentInstance handler = GetTrackMediaComponent_priv(track);
  return handler ? SendComponentMessage(handler, message, 0, nullptr, 0) : unknownCommand;
}
