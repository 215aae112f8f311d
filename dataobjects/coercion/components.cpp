// Components that convert values of further types.
#include <algorithm>

#include "dataobjects/coercion/coercion.h"
#include "host/components.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "kinemo/calls/type_coercion.h"

namespace {

// Types are looked up with bit 31 clear, in the descriptions as well as in a component's own list:
// 0xE1626364 is searched for as 0x61626364.
constexpr OSType withoutTopBit(OSType type) { return type & 0x7FFFFFFF; }

constexpr std::uint32_t takesAnySource = 1, listsItsSources = 2;  // flags of a component

// Whether the component's list of source types, its resource 'mavs' 1, has this one.
bool listsSource(Component component, OSType sourceType) {
  struct Entry {
    Big<OSType> sourceType;
    Big<std::uint32_t> reserved;
  };
  OwnedHandle list;
  // A component without the resource counts as one that does not list the type.
  if (GetComponentPublicResource(component, 'mavs', 1, list.out()) != noErr) return false;
  return std::ranges::any_of(rowsIn<const Entry>(list), [&](const Entry& entry) {
    return entry.sourceType == withoutTopBit(sourceType);
  });
}

}  // namespace

OSErr coerceByComponents(OSType destinationType, std::uint32_t destinationSize, void* destination,
                         OSType sourceType, std::uint32_t sourceSize, const void* source,
                         std::uint32_t* actualSize) {
  const OSType subtype = withoutTopBit(destinationType);
  // From the narrowest to the widest: components described for just this source type, those that
  // list their sources, those that take whatever comes. The first success ends all of it.
  const ComponentDescription searches[] = {
      {'mavs', subtype, withoutTopBit(sourceType), 0, 0},
      {'mavs', subtype, 0, listsItsSources, listsItsSources},
      {'mavs', subtype, 0, takesAnySource, takesAnySource},
  };
  ComponentResult result = unsupportedConversion;
  for (const ComponentDescription& wanted : searches) {
    for (Component each = nullptr; (each = FindNextComponent(each, &wanted));) {
      if (wanted.flags == listsItsSources && !listsSource(each, sourceType)) continue;
      OwnedInstance instance;
      // One that does not open is passed over and leaves `result` as it was.
      if (OpenAComponent(each, instance.out()) != noErr) continue;
      // The component gets both types as the caller gave them, with bit 31.
      result = TypeCoercionCoerceData(instance, destinationType, destinationSize, destination, sourceType,
                                      sourceSize, source, actualSize);
      // Without a destination there is no size to keep to. Otherwise 12 bytes reported for a
      // destination of 8 are a failure, and the next component is asked.
      const bool isTooLong = result == noErr && destination && *actualSize > destinationSize;
      if (isTooLong) result = bufferTooSmall;
      if (result == noErr) return noErr;
    }
  }
  // Of several failures the last one is told.
  return static_cast<OSErr>(result);
}
