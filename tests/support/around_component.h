// Takes the place of a component, and calls a procedure before and after each of its operations, also when it
// opens and closes. One for each type.
#pragma once

#include <unordered_map>
#include <vector>

#include "host/quorel/record.h"

template <OSType type>
class AroundComponent {
 public:
  AroundComponent(OSType subtype, void (*procedure)()) {
    around = procedure;
    ComponentDescription description{type, subtype, 0, 0, 0};
    const Component usual = FindNextComponent(nullptr, &description);
    GetComponentInfo(usual, &description, nullptr);
    description.flagsMask = 0;
    const OperationTable& operations = recordOf(usual)->operations;
    std::vector<ComponentOperation> all{{openComponentSelector, call}, {closeComponentSelector, call}};
    for (int number = INT16_MIN; number <= INT16_MAX; ++number) {
      const auto selector = static_cast<std::int16_t>(number);
      const ComponentFunction function = operations.find(selector);
      if (!function) continue;
      functions[selector] = function;
      if (selector != openComponentSelector && selector != closeComponentSelector)
        all.push_back({selector, call});
    }
    UnregisterComponent(usual);
    RegisterComponent({description, 1, "Around", all, {}});
  }

 private:
  static ComponentResult call(ComponentCallBlock* block, Word storage) {
    around();
    const auto function = functions.find(block->selector);
    const ComponentResult result =
        function == functions.end() ? badSelector : function->second(block, storage);
    around();
    return result;
  }
  static inline std::unordered_map<std::int16_t, ComponentFunction> functions;
  static inline void (*around)() = nullptr;
};
