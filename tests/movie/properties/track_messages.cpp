// What a track answers when component messages are sent to it.
#include <array>

#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "host/text.h"
#include "kinemo/messages.h"
#include "kinemo/track_properties.h"
#include "movie/track_properties.h"
#include "tests/movie/test_handler.h"

namespace {

// Positive, so it cannot be mistaken for noErr or for the negative error codes.
constexpr OSErr notAnswered = 1;

// A message about a property, with a value in 'data' unless its type is 0.
class PropertyMessage {
 public:
  // Packs class and property together into one 'pspc' parameter. The 'data' parameter is always
  // written into the array, but a type of 0 makes the count 1, so it is left out of the message.
  PropertyMessage(OSType id, OSType propertyClass, OSType property, OSType type = 0, std::uint32_t size = 0,
                  const void* value = nullptr, std::uint32_t flags = 0) {
    const OSType name[] = {propertyClass, property};
    const ComponentMsgParam parameters[] = {{'pspc', 'pspc', sizeof name, 0, name},
                                            {'data', type, size, flags, value}};
    EXPECT_EQ(CreateComponentMessage(message_.out(), 0, nullptr, 'prop', id, parameters, type ? 2 : 1, 0), 0);
  }
  // The outcome is taken from the message and not from the dispatch call: first whether anyone
  // replied, then the status. A status without a reply would mean nothing, hence notAnswered.
  OSErr sendTo(Track track) {
    OSType id = 0;
    GetComponentMessageClassAndID(message_, nullptr, &id);
    KMTrackDispatchComponentMessage(message_, 'prop', id, 0, track);
    bool isAnswered = false;
    std::int32_t status = 0;
    GetComponentMessageReplyHasBeenSent(message_, &isAnswered);
    GetComponentMessageStatus(message_, &status);
    return isAnswered ? static_cast<OSErr>(status) : notAnswered;
  }
  // T must have the size of the parameter. For a reference, the caller gets one of its own and has
  // to release it.
  template <typename T>
  T result(OSType type, OSType name = 'rslt') {
    T value{};
    EXPECT_EQ(
        GetNamedComponentMessageParameter(message_, 0, name, type, sizeof value, &value, nullptr, nullptr, 0),
        0);
    return value;
  }

 private:
  Owned<ComponentMessage> message_;
};

}  // namespace

TEST(TrackMessages, ReadAndSetProperties) {
  TestHandler handler;
  const TestMovie movie;
  Track track = movie.addMedia();
  const std::uint8_t on = 1;
  EXPECT_EQ(PropertyMessage('set ', 'trak', 'txas', 'bool', 1, &on).sendTo(track), noErr);
  PropertyMessage read('get ', 'trak', 'txas');
  EXPECT_EQ(read.sendTo(track), noErr);
  EXPECT_TRUE(read.result<bool>('bool'));

  EXPECT_EQ(PropertyMessage('set ', 'trak', 'suff', 'bool', 1, &on).sendTo(track), propertyIsReadOnly);
  // An unknown message is still answered, with an error, and does not count as unanswered.
  EXPECT_EQ(PropertyMessage('what', 'trak', 'txas').sendTo(track), -2194);
  const OSType can = 'can?';
  // Asks whether 'can?' itself can be done, which is refused with paramErr.
  EXPECT_EQ(PropertyMessage('get ', 'has?', 'can?', 'code', 4, &can).sendTo(track), paramErr);
}

TEST(TrackMessages, HandOverReferencesWithoutKeepingOne) {
  TestHandler handler;
  const TestMovie movie;
  Track track = movie.addMedia();
  const Owned<MRMutableStringRef> tag(MRStringCreateMutable(nullptr, 0));
  MRStringAppendCString(tag, "de-AT", encodingASCII);
  const MRStringRef value = tag;
  // The value is passed once as plain bytes that happen to be a reference and once marked as an
  // object. Neither way may leave a reference behind, so the count below is back at 1 when both
  // messages are gone.
  for (const std::uint32_t flags : {0u, std::uint32_t{coreObjectParameter}}) {
    PropertyMessage set('set ', 'trak', 'elng', 'mrst', sizeof value, &value, flags);
    EXPECT_EQ(set.sendTo(track), noErr);
  }
  EXPECT_EQ(MRGetRetainCount(tag), 1);
  Owned<MRStringRef> answer;
  {
    PropertyMessage read('get ', 'trak', 'elng');
    EXPECT_EQ(read.sendTo(track), noErr);
    answer = Owned(read.result<MRStringRef>('mrst'));
    EXPECT_TRUE(MREqual(answer, tag));
  }
  // The answer outlives the message it came in. A count of 1 also shows that it is a new string,
  // since the test still holds the tag as well.
  EXPECT_EQ(MRGetRetainCount(answer), 1) << "the message is gone";
}

TEST(TrackMessages, GoOnToTheMediaHandler) {
  TestHandler handler;
  const TestMovie movie;
  // A track without media has no handler to pass the message to, so nobody answers.
  EXPECT_EQ(PropertyMessage('get ', 'test', 'prop').sendTo(movie.addTrack()), notAnswered);
  // Whether something can be done is a property of its own.
  const OSType asked = 'play';
  PropertyMessage can('get ', 'has?', 'can?', 'code', sizeof asked, &asked);
  EXPECT_EQ(can.sendTo(movie.addTrack()), notAnswered);
  // Though unanswered, the message was rewritten: the 'play' it asked about has replaced 'can?' as
  // the property, ready for a handler to look up. The extra brackets keep the commas from
  // splitting the macro's arguments.
  EXPECT_EQ((can.result<std::array<OSType, 2>>('pspc', 'pspc')), (std::array<OSType, 2>{'has?', 'play'}));
  Track track = movie.addMedia();
  // From here the handler accepts its property and reports 7, which comes back as a 'ui32'.
  handler.propertyError = noErr;
  handler.property = 7;
  PropertyMessage read('get ', 'test', 'prop');
  EXPECT_EQ(read.sendTo(track), noErr);
  EXPECT_EQ(read.result<std::uint32_t>('ui32'), 7u);
}

TEST(TrackMessages, ReachTheTrackByItsToken) {
  const TestMovie movie;
  Track track = movie.addTrack();
  std::uint32_t token = 0, again = 0;
  EXPECT_EQ(KMGetTrackProperty(track, 'objt', 'tokn', 4, &token, nullptr), noErr);
  EXPECT_EQ(KMGetTrackProperty(track, 'objt', 'tokn', 4, &again, nullptr), noErr);
  EXPECT_NE(token, 0u);
  // Asking again gives the same token, so it is not made anew for each read.
  EXPECT_EQ(token, again);
}
