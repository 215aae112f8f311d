// Effects as decompressors, and `geff`, which builds the panels of the parameter dialog for all of them.
#include <algorithm>
#include <list>

#include "effect.h"
#include "host/components.h"
#include "host/cut.h"
#include "host/errors.h"
#include "host/memory.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/codec_parameters.h"
#include "kinemo/effects.h"
#include "kinemo/errors.h"
#include "kinemo/matrices.h"
#include "kinemo/offscreen_worlds.h"
#include "kinemo/sequence_sources.h"
#include "kinemo/single_images.h"
#include "panel.h"
#include "pixels.h"
#include "shared/storage.h"
#include "shared/whole_call.h"
#include "source.h"

namespace {

// ---- Frames

// The memory of a frame, for the next one: pages of new memory cost more than the effect.
struct Pictures {
  std::vector<Frame> from;
  std::list<Source> sources;
  Frame to;
};

// The parameters that come with a frame as plain bytes, copied into a handle because the atom
// calls work on containers. When the copy fails the container is NULL and `number` answers `usual`
// for everything.
class Parameters {
 public:
  Parameters(const void* data, std::int32_t size) {
    if (QRMemPtrToHand(data, bytes_.out(), size) != noErr) bytes_ = {};
  }
  KMAtomContainer get() const { return Handle{bytes_}; }
  double number(OSType type, double usual) const {
    Big<Fixed> value{};
    const KMAtom atom = get() ? KMFindChildByID(get(), rootAtom, type, 1, nullptr) : 0;
    if (!atom || KMCopyAtomDataToPtr(get(), atom, false, sizeof value, &value, nullptr) != noErr)
      return usual;
    // Fixed has 16 bits after the point: 0x8000 is 0.5.
    return value / 65536.0;
  }

 private:
  OwnedHandle bytes_;
};

// Where the frame's time lies in the frame.
double progressOf(const Parameters& parameters, const ICMFrameTimeRecord* time) {
  // The parameters can cut a piece out of the effect: with a start of 0.2 and an end of 0.6, a
  // frame halfway through its time gets 0.2 + 0.4 * 0.5 = 0.4. Without a virtual time or a
  // positive duration the share stays 0, which gives the start.
  const double start = parameters.number('strt', 0), end = parameters.number('endp', 1);
  double share = 0;
  if (time && time->flags & frameHasVirtualTime && time->virtualDuration > 0)
    share = static_cast<double>(time->value - time->virtualStartTime) / time->virtualDuration;
  return start + (end - start) * std::clamp(share, 0.0, 1.0);
}

bool hasSize(const Frame& picture, int width, int height) {
  return picture.width == width && picture.height == height;
}

// The list begins with the source that was added last.
std::vector<const ImageSequenceDataSource*> inOrder(const ImageSequenceDataSource* first) {
  std::vector<const ImageSequenceDataSource*> sources;
  for (; first; first = first->next) sources.push_back(first);
  // Sources with the same input number keep the order of the list, so the one added last comes
  // first.
  std::stable_sort(sources.begin(), sources.end(),
                   [](const auto* one, const auto* other) { return one->inputNumber < other->inputNumber; });
  return sources;
}

// The effect is a template argument, so each component gets functions of its own and needs no
// field that says which effect it is.
template <const EffectKind& kind>
OSErr getInfo(Word, CodecInfo* info) {
  *info = {};
  const std::string name = kind.name;
  // A Pascal string: the length comes first and no zero follows. "Blur" is stored as 4 and its
  // four letters.
  info->typeName[0] = static_cast<std::uint8_t>(name.size());
  std::copy(name.begin(), name.end(), info->typeName + 1);
  info->version = info->revision = 1;
  info->vendor = 'vlmr';
  info->formatFlags = 0x20;
  return noErr;
}

// Asks for a buffer of 32-bit pixels, the only depth that `draw` accepts.
OSErr prepare(Word, CodecDecompressParams* parameters) {
  *parameters->capabilities = {.flags = codecNeedsBuffer, .wantedPixelSize = 32};
  return noErr;
}

// Reads the sources into `from`, renders them into a picture of our own and copies that to the
// destination. The destination is touched only after every source was read, so an error before
// that leaves it as it was.
template <const EffectKind& kind>
OSErr draw(Pictures* pictures, CodecDecompressParams* frame) {
  return withoutExceptions([&]() -> OSErr {
    const Rect place = frame->destinationRect;
    const int width = place.right - place.left, height = place.bottom - place.top;
    Rect inside;
    // Nothing is clipped here: the place must not be empty and must lie wholly within the
    // destination. This also makes width and height positive for all that follows.
    if (frame->destination.pixelSize != 32 || !SectRect(&place, &frame->destination.bounds, &inside) ||
        !(inside == place)) {
      return unimplementedEntry;
    }
    auto& [from, readers, picture] = *pictures;
    // This changes something only for the first frame. Later ones find the pictures and readers of
    // the frame before.
    from.resize(static_cast<std::size_t>(kind.sources));
    readers.resize(from.size());
    // The position in this order decides the role: for the cross-fade, the first is the picture
    // that goes and the second the one that comes.
    const std::vector<const ImageSequenceDataSource*> sources = inOrder(frame->sources);
    auto reader = readers.begin();
    for (std::size_t i = 0; i < from.size(); ++i, ++reader) {
      const bool isThere = i < sources.size();
      // A missing source gets an empty picture each time. One that is there keeps its memory, and
      // what was in it, as long as the size is the same.
      if (!isThere || !hasSize(from[i], width, height)) from[i] = emptyPicture(width, height);
      const OSErr error =
          isThere ? reader->read(*sources[i], frame->majorSourceSeed, &from[i]) : OSErr{noErr};
      if (error != noErr) return error;
    }
    if (!hasSize(picture, width, height)) picture = emptyPicture(width, height);
    const Parameters parameters(frame->data, frame->dataSize);
    // By now all pictures have the size of the place, as `render` demands.
    kind.render(from, {parameters.get(), kind.parameters, progressOf(parameters, frame->time)}, &picture);
    for (int v = 0; v < height; ++v) {
      // `bounds` need not begin at 0, so rows and columns count from its corner: a place with top
      // 10 in bounds with top 4 begins at row 6. The row is found in bytes, the column in pixels.
      auto* row = reinterpret_cast<Big<std::uint32_t>*>(frame->destination.baseAddr +
                                                        (place.top - frame->destination.bounds.top + v) *
                                                            KMGetPixMapPtrRowBytes(&frame->destination));
      // Our rows follow each other without gaps, those of the destination are `rowBytes` apart.
      // Each pixel is turned into big-endian order as it is copied.
      std::copy_n(&picture.pixels[static_cast<std::size_t>(v) * static_cast<std::size_t>(width)], width,
                  row + (place.left - frame->destination.bounds.left));
    }
    return noErr;
  });
}

// ---- What they say of themselves

template <const EffectKind& kind>
OSErr getDescription(Word, Handle* description) {
  // Answers the description as bytes in a new handle, while `getParameterList` has it put into a
  // container.
  const std::string bytes = describeEffect(kind);
  return QRMemPtrToHand(bytes.data(), description, static_cast<Size>(bytes.size()));
}
template <const EffectKind& kind>
OSErr getParameterList(Word, KMAtomContainer* description) {
  return describeParameters(kind, description);
}

// ---- The dialog. `geff` builds panels for any effect, from its description; the delivered ones use the
// same.

OSErr createPanel(Word, KMAtomContainer description, KMAtomContainer parameters, std::uint32_t options,
                  DialogRef dialog, std::int16_t item, EffectPanel** panel) {
  if (!panel) return paramErr;
  return makePanel(description, parameters, options, dialog, item, panel);
}
OSErr isPanelEvent(Word, EventRecord* event, EffectPanel* panel) { return handlePanelEvent(event, panel); }
OSErr dismissPanel(Word, EffectPanel* panel) { return endPanel(panel); }
OSErr doPanelAction(Word, EffectPanel* panel, std::int32_t action, Word parameter) {
  return doAction(panel, action, parameter);
}
// Whatever the panel can set is valid.
OSErr validate(Word, KMAtomContainer, std::uint32_t, unsigned char*) { return noErr; }

// Opening makes the `Pictures` that `draw` receives and closing deletes them, so each open
// instance keeps its own sources and memory.
template <const EffectKind& kind>
constexpr ComponentOperation operations[] = {
    {openComponentSelector, receiveCall<makeStorage<Pictures>>},
    {closeComponentSelector, receiveCall<deleteStorage<Pictures>>},
    {ImageCodecGetCodecInfoSelector, receiveWhole<getInfo<kind>>},
    {ImageCodecPreDecompressSelector, receiveWhole<prepare>},
    {ImageCodecBandDecompressSelector, receiveWhole<draw<kind>>},
    {ImageCodecGetParameterListHandleSelector, receiveCall<getDescription<kind>>},
    {ImageCodecGetParameterListSelector, receiveWhole<getParameterList<kind>>},
    {ImageCodecCreateStandardParameterDialogSelector, receiveCall<createPanel>},
    {ImageCodecIsStandardParameterDialogEventSelector, receiveCall<isPanelEvent>},
    {ImageCodecDismissStandardParameterDialogSelector, receiveCall<dismissPanel>},
    {ImageCodecStandardParameterDialogDoActionSelector, receiveCall<doPanelAction>},
    {ImageCodecValidateParametersSelector, receiveCall<validate>},
};
// No storage and no drawing: this component only serves dialogs, and all state of a dialog is in
// its panel.
constexpr ComponentOperation commonOperations[] = {
    {ImageCodecCreateStandardParameterDialogSelector, receiveCall<createPanel>},
    {ImageCodecIsStandardParameterDialogEventSelector, receiveCall<isPanelEvent>},
    {ImageCodecDismissStandardParameterDialogSelector, receiveCall<dismissPanel>},
    {ImageCodecStandardParameterDialogDoActionSelector, receiveCall<doPanelAction>},
    {ImageCodecValidateParametersSelector, receiveCall<validate>},
};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  constexpr std::uint32_t flags = componentIsThreadSafe | effectComponentFlag;
  // Never deleted, because the static resource below refers to it until the process ends.
  static const std::string& blendDescription = *new std::string(describeEffect(blend));
  static const ComponentResource resources[] = {{'atms', 1, blendDescription}};
  static const ComponentRegistration registrations[] = {
      {{'imdc', 'blnd', 'vlmr', flags, 0}, 1, "Cross-fade", operations<blend>, resources},
      {{'imdc', 'blur', 'vlmr', flags, 0}, 1, "Blur", operations<blur>, {}},
      {{'imdc', 'geff', 'vlmr', componentIsThreadSafe, 0}, 1, "Effects", commonOperations, {}},
  };
  *count = std::size(registrations);
  return registrations;
}
