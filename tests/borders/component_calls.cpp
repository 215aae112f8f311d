/*
 * Crosses the table of component calls with the components found at run time. callsOfPlugIns keeps
 * the rows whose type and subtype fit a component and whose selector it says it can do, and stores
 * each match twice, with two ways to open the instance. callsOfControllersWithoutPort filters that
 * list down to movie controllers and swaps the opener. No instance is opened while the lists are
 * built: a call carries its component and a function, to be run when the call is made.
 */
#include "component_calls.h"

#include <string_view>

#include "kinemo/kinemo.h"

namespace {

ComponentDescription descriptionOf(Component component) {
  ComponentDescription description{};
  GetComponentInfo(component, &description, nullptr);
  return description;
}

Handle dataInMemory() {
  const Handle data = NewHandleClear(64);
  Handle reference = nullptr;
  // The reference holds the handle itself, not the 64 bytes it leads to, as the type 'hndl'
  // requires.
  PtrToHand(&data, &reference, sizeof data);
  return reference;
}

// A handler with a sample that its track plays.
ComponentInstance handlerOfMedia(OSType type) {
  const Track track = NewMovieTrack(NewMovie(newMovieActive), 40 << 16, 30 << 16, 256);
  const Media media = NewTrackMedia(track, type, 600, dataInMemory(), 'hndl');
  // Sixteen words of 4 bytes give the 64 that the first word states; the type follows, and the
  // rest stays zero.
  const Big<std::uint32_t> description[16] = {64, type};
  Handle sampleDescription = nullptr;
  PtrToHand(description, &sampleDescription, sizeof description);
  BeginMediaEdits(media);
  // The sample is a big-endian 16-bit length of 4 and then four letters, 6 bytes in all.
  AddMediaSample2(media, "\0\4text", 6, 600, 0, reinterpret_cast<SampleDescriptionHandle>(sampleDescription),
                  1, 0, nullptr);
  EndMediaEdits(media);
  InsertMediaIntoTrack(track, 0, 0, 600, 0x10000);
  return GetMediaHandler(media);
}

// An instance that the library has given something to do.
ComponentInstance openAtWork(Component component) {
  const ComponentDescription description = descriptionOf(component);
  if (description.type == 'mhlr') return handlerOfMedia(description.subtype);
  if (description.type == 'play') {
    const Rect place{0, 0, 30, 40};
    return NewMovieController(NewMovie(newMovieActive), &place, 0);
  }
  const ComponentInstance instance = OpenComponent(component);
  if (description.type == 'dhlr') DataHSetDataRef(instance, dataInMemory());
  if (description.type == 'grip') GraphicsImportSetDataHandle(instance, NewHandleClear(1024));
  return instance;
}

// The tables give parameters as words, whose meaning only their names tell.
void setForms(Call* call) {
  for (Parameter& parameter : call->parameters) {
    if (std::string_view(parameter.type) == "place") parameter.form = Parameter::place;
    if (std::string_view(parameter.type) == "procedure") parameter.form = Parameter::procedure;
  }
}

}  // namespace

std::vector<Call> callsOfPlugIns() {
  std::vector<Call> calls;
  const ComponentDescription any{};
  // The search starts from null and ends when null comes back; a description of zeros matches any
  // component.
  for (Component each = nullptr; (each = FindNextComponent(each, &any));) {
    const ComponentDescription description = descriptionOf(each);
    for (const ComponentCall& row : componentCalls()) {
      if ((row.type && row.type != description.type) || (row.subtype && row.subtype != description.subtype) ||
          !CallComponentCanDo(each, row.selector)) {
        continue;
      }
      Call call = row.call;
      setForms(&call);
      call.component = each;
      for (const auto open : {OpenComponent, openAtWork}) {
        call.open = open;
        calls.push_back(call);
      }
    }
  }
  return calls;
}

std::vector<Call> callsOfControllersWithoutPort() {
  std::vector<Call> calls = callsOfPlugIns();
  std::erase_if(calls, [](const Call& call) { return descriptionOf(call.component).type != 'play'; });
  for (Call& call : calls) {
    call.open = [](Component) {
      const Rect place{0, 0, 30, 40};
      const Movie movie = NewMovie(newMovieActive);
      GWorldPtr world = nullptr;
      KMNewGWorld(&world, 32, &place, nullptr, nullptr, 0);
      SetMovieGWorld(movie, world, nullptr);
      const ComponentInstance controller = NewMovieController(movie, &place, 0);
      // The world goes only after the controller exists, so movie and controller are both set up
      // while it is alive.
      DisposeGWorld(world);
      return controller;
    };
  }
  return calls;
}
