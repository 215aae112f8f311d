/*
 * Answers a request for one property of a track through an object that lives only for that call.
 * describeTrack makes it and asks it; the object supplies the tables of properties and commands
 * and the component of the track's media, and the inherited GetProperty leads the request from
 * there. Only the description is kept from one call to the next.
 */
#include "objectmodel/track_interface.h"

#include "movie/track.h"
#include "objectmodel/metadata/metadata_interface.h"
#include "objectmodel/tree/component_backed_object.h"

namespace {

using Entry = InterfaceEntry;
constexpr std::uint8_t readOnly = Entry::isReadOnly;
constexpr InterfaceParameter exporterParameters[] = {
    {"IncludeComponent", 'comp', 'bool', InterfaceParameter::optional}};

// Clients know the tables of tracks by kinemo/track_properties.h; this is what they are called here.
constexpr Entry trackProperties[] = {
    {"Language", 'trak', 'elng', 'mrst'},
    {"IsNotExported", 'trak', 'noex', 'bool'},
    {"IsNeverChosen", 'trak', 'txas', 'bool'},
    {"IsShownAsStored", 'trak', 'suff', 'bool', readOnly},
    {"ClassicDimensions", 'visu', 'cldi', 'fpnt'},
    {"CleanApertureDimensions", 'visu', 'cadi', 'fpnt'},
    {"ProductionApertureDimensions", 'visu', 'prdi', 'fpnt'},
    {"EncodedPixelsDimensions", 'visu', 'endi', 'fpnt'},
    {"TakesNoSpace", 'visu', 'nspc', 'bool'},
    {"HasApertures", 'visu', 'hamd', 'bool', readOnly},
    {"Exporters", 'expt', 'exps', 'mrdr', readOnly, exporterParameters},
};

// Made for one answer: the messages of a track go elsewhere.
class TrackInterface : public KMOComponentBackedObject {
 public:
  explicit TrackInterface(Track track) : KMOComponentBackedObject('trak', noObject), track_(track) {}

 protected:
  const InterfaceDescription& description() const override {
    // Made at the first call, shared by all later ones and never destroyed, so that no reference
    // to it can dangle, not even while the program ends.
    static const auto& description =
        *new InterfaceDescription({trackProperties, metaDataProperties}, {}, {metaDataCommands});
    return description;
  }
  ComponentInstance component() override { return GetTrackMediaComponent_priv(track_); }
  // No value is kept in the object itself: whatever reaches these three is refused, whichever
  // property or command it names.
  OSErr getOwnProperty(OSType, ComponentMessage) override { return noSuchProperty; }
  OSErr setOwnProperty(OSType, ComponentMessage) override { return noSuchProperty; }
  OSErr carryOut(OSType, ComponentMessage) override { return unknownCommand; }

 private:
  const Track track_;
};

}  // namespace

OSErr describeTrack(ComponentMessage message, Track track, OSType propertyClass, OSType property) {
  return TrackInterface(track).GetProperty(propertyClass, property, message);
}
