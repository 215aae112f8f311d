// Panoramas: their calls, and their nodes and hot spots as objects.
#include "kinemo/panoramas.h"

#include "foundation/atoms.h"
#include "host/components.h"
#include "host/memory.h"
#include "host/system.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/controllers.h"
#include "kinemo/media.h"
#include "kinemo/object_navigation.h"
#include "kinemo/tracks.h"
#include "kinemo/user_data.h"
#include "tests/objectmodel/described.h"
#include "tests/objectmodel/movie_object.h"

namespace {

// A controller of a world with the nodes 11, 12 and 13. Node 12 has a hot spot that leads to 13.
class Panorama {
 public:
  Panorama()
      : component_(RegisterComponent({{'play', 'pano', 'test', 0, 0}, 1, "Panorama", operations, {}})) {
    self = this;
    EXPECT_EQ(OpenAComponent(component_, &controller), noErr);
    instance = reinterpret_cast<KMVRInstance>(QRMemNewHandleClear(sizeof(KMVRInstanceRecord)));
    (*instance)->magic = 'kmvr';
    (*instance)->controller = controller;
  }
  ~Panorama() {
    CloseComponent(controller);
    UnregisterComponent(component_);
    QRMemDisposeHandle(reinterpret_cast<Handle>(instance));
  }

  ComponentInstance controller = nullptr;
  KMVRInstance instance = nullptr;
  std::uint32_t node = 12;
  float pan = 0;  // radians
  OSErr error = noErr;
  std::vector<int> actions;
  std::uint32_t enabledHotSpot = 0;

 private:
  static KMAtomContainer makeWorld() {
    KMAtomContainer world = nullptr;
    KMAtom nodes = 0;
    EXPECT_EQ(KMNewAtomContainer_priv(&world), noErr);
    const Big<std::uint32_t> header[] = {0, 0, 13};
    EXPECT_EQ(KMInsertChild_priv(world, rootAtom, 'vrsc', 1, 0, sizeof header, header, nullptr), noErr);
    EXPECT_EQ(KMInsertChild_priv(world, rootAtom, 'vrnp', 1, 0, 0, nullptr, &nodes), noErr);
    for (const KMAtomID id : {11, 12, 13})
      EXPECT_EQ(KMInsertChild_priv(world, nodes, 'vrni', id, 0, 0, nullptr, nullptr), noErr);
    return world;
  }
  static KMAtomContainer makeNode(std::uint32_t id) {
    KMAtomContainer info = nullptr;
    KMAtom all = 0, hotSpot = 0;
    EXPECT_EQ(KMNewAtomContainer_priv(&info), noErr);
    const Big<std::int32_t> header[] = {0, 0, 0, 1, 2};
    EXPECT_EQ(KMInsertChild_priv(info, rootAtom, 'ndhd', 1, 0, sizeof header, header, nullptr), noErr);
    const std::string name = std::string("\0\0\0\6Room ", 9) + std::to_string(id % 10);
    EXPECT_EQ(KMInsertChild_priv(info, rootAtom, 'vrsg', 1, 0, static_cast<std::int32_t>(name.size()),
                                 name.data(), nullptr),
              noErr);
    if (id != 12) return info;
    EXPECT_EQ(KMInsertChild_priv(info, rootAtom, 'hspa', 1, 0, 0, nullptr, &all), noErr);
    EXPECT_EQ(KMInsertChild_priv(info, all, 'hots', 70, 0, 0, nullptr, &hotSpot), noErr);
    const Big<std::uint32_t> about[] = {0, 'link', 5, 0}, link[] = {0, 13};
    EXPECT_EQ(KMInsertChild_priv(info, hotSpot, 'hsin', 1, 0, sizeof about, about, nullptr), noErr);
    EXPECT_EQ(KMInsertChild_priv(info, hotSpot, 'link', 1, 0, sizeof link, link, nullptr), noErr);
    EXPECT_EQ(KMInsertChild_priv(info, hotSpot, 'vrsg', 5, 0, 8, "\0\0\0\4Door", nullptr), noErr);
    return info;
  }

  static ComponentResult doAction(Word, std::int16_t action, Word word) {
    self->actions.push_back(action);
    auto* record = word.to<KMVRInterceptRecord*>();
    auto* words = word.to<Word*>();
    (*self->instance)->lastError = self->error;
    if (self->error != noErr) return 1;
    switch (action) {
      case 4255:
        *record->parameters[1].to<KMVRInstance*>() = self->instance;
        break;
      case 4229:
        *word.to<KMAtomContainer*>() = makeWorld();
        break;
      case 4230:
        *words[1].to<KMAtomContainer*>() = makeNode(words[0].to<std::uint32_t>());
        break;
      case 4241:
        *word.to<std::uint32_t*>() = self->node;
        break;
      case 4631:
        self->node = word.to<std::uint32_t>();
        break;
      case 8192:
        self->pan = *record->parameters[0].to<const float*>();
        break;
      case 4625:
        *record->parameters[0].to<float*>() = self->pan;
        break;
      case 8204:
        if (record->parameters[0] == Word(panoramaViewHotSpots)) break;  // no address
        self->pan =
            *record->parameters[1].to<const float*>() + (record->parameters[2] == Word(1) ? self->pan : 0);
        break;
      case 8205:
        *record->parameters[1].to<float*>() = self->pan;
        break;
      case 4248:
        self->enabledHotSpot = record->parameters[1].to<std::uint32_t>();
        break;
      default:
        break;
    }
    return 1;
  }

  static inline Panorama* self;
  static constexpr ComponentOperation operations[] = {{MCDoActionSelector, receiveCall<doAction>}};
  Component component_;
};

}  // namespace

TEST(Panoramas, CountAnglesAsTheClientDoes) {
  Panorama panorama;
  EXPECT_EQ(KMVRSetPanAngle(panorama.instance, 90), noErr);
  EXPECT_FLOAT_EQ(panorama.pan, 1.5707964F);
  EXPECT_EQ(KMVRGetPanAngle(panorama.instance), 90.0F);
  EXPECT_EQ(KMVRSetPanAngle(panorama.instance, 10), noErr);
  EXPECT_EQ(KMVRGetPanAngle(panorama.instance), 10.0F);
  panorama.pan = 0.5;
  EXPECT_EQ(KMVRGetPanAngle(panorama.instance), 28.64788818359375F) << "a multiple of 1/65536";
  EXPECT_EQ(KMVRSetAngularUnits(panorama.instance, panoramaRadians), noErr);
  EXPECT_EQ(KMVRGetPanAngle(panorama.instance), 0.5F);
  panorama.error = -77;
  EXPECT_EQ(KMVRSetPanAngle(panorama.instance, 1), -77);
}

TEST(Panoramas, NeedAWholeInstance) {
  Panorama panorama;
  (*panorama.instance)->magic = 'none';
  EXPECT_EQ(KMVRSetPanAngle(panorama.instance, 1), badPanorama);
  EXPECT_EQ(KMVRSetPanAngle(nullptr, 1), badPanorama);
  EXPECT_EQ(KMVRGetPanAngle(panorama.instance), 0);
  EXPECT_EQ(KMVRGetNodeType(panorama.instance, 1), OSType{'????'});
  EXPECT_EQ(KMVRGetAngularUnits(panorama.instance), -1);
  EXPECT_TRUE(panorama.actions.empty());
}

TEST(Panoramas, AreMoviesWithNodesAndHotSpots) {
  SetGestaltValue('kmvr', 1);
  SetGestaltValue('kmvv', 0x0300);
  EnterMovies();
  Panorama panorama;
  Movie movie = NewMovie(0);
  NewTrackMedia(NewMovieTrack(movie, 100 * normal, 50 * normal, 0), 'vide', 600, nullptr, 0);
  SetUserDataItem(GetMovieUserData(movie), "stna", 4, 'ctyp', 1);
  SetMovieMovieControllerAssociationForIdleManager(movie, panorama.controller);
  KMObjectToken token{}, node{}, other{}, hotSpot{};
  ASSERT_EQ(KMGetMovieObjectToken(&token, movie), noErr);
  const auto read = [](KMObjectToken object, OSType property) {
    char text[64] = "";
    const OSErr error =
        KMGetObjectProperty(object, 'kmvr', property, 'cstr', text, sizeof text, nullptr, nullptr, 0);
    return error != noErr ? std::to_string(error) : std::string(text);
  };
  EXPECT_EQ(read(token, 'isvr'), "true");
  std::uint32_t tracks = 0;
  EXPECT_EQ(KMGetObjectChildCount(&tracks, token, 'trak', 'vrtr'), noErr);
  EXPECT_EQ(tracks, 1u);
  EXPECT_EQ(KMVRGetKMVRTrack(movie, 1), GetMovieIndTrack(movie, 1));
  EXPECT_EQ(KMVRGetKMVRTrack(movie, 2), nullptr);
  EXPECT_EQ(read(token, 'dnod'), "13");
  const float ten = 10;
  const bool isRelative = true;
  const ComponentMsgParam relative{'rel?', 'bool', 1, 0, &isRelative};
  EXPECT_EQ(KMSetObjectProperty(token, 'kmvr', 'pan ', 'sing', &ten, 4, 0, nullptr, 0), noErr);
  EXPECT_EQ(KMSetObjectProperty(token, 'kmvr', 'pan ', 'sing', &ten, 4, 0, &relative, 1), noErr);
  EXPECT_EQ(read(token, 'pan ').substr(0, 2), "20");
  EXPECT_EQ(KMVRGetAngularUnits(panorama.instance), panoramaDegrees) << "the client's units are back";

  ASSERT_EQ(KMGetObjectChild(&node, token, 'node', 0, 'rele', 'this'), noErr);
  for (const auto& [form, value] : {std::pair<OSType, Word>{'ID  ', 12}, {'name', "room 2"}, {'indx', 2}}) {
    EXPECT_EQ(KMGetObjectChild(&other, token, 'node', 0, form, value), noErr);
    EXPECT_EQ(other, node);
  }
  EXPECT_EQ(KMGetObjectChild(&other, token, 'node', 0, 'indx', 4), noSuchObject);
  EXPECT_EQ(read(node, 'nam1'), "Room 2");
  EXPECT_EQ(read(node, 'ID  '), "12");

  ASSERT_EQ(KMGetObjectChild(&hotSpot, node, 'hspt', 0, 'name', "door"), noErr);
  EXPECT_EQ(read(hotSpot, 'dest'), "13");
  EXPECT_EQ(read(hotSpot, 'type'), "link");
  EXPECT_EQ(KMSetObjectProperty(hotSpot, 'nrml', 'enab', 'bool', &isRelative, 1, 0, nullptr, 0), noErr);
  EXPECT_EQ(panorama.enabledHotSpot, 70u);
  EXPECT_EQ(KMSendToObject(token, 0, nullptr, 'cmd ', 'goto', nullptr, 0, 0), noErr);
  for (const KMObjectToken described : {token, node, hotSpot}) expectPropertiesAsDescribed(described);
  DisposeMovie(movie);
  EXPECT_EQ(read(hotSpot, 'dest'), std::to_string(invalidObject));
  ExitMovies();
}
