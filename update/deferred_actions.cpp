#include "update/deferred_actions.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <vector>

#include "host/aliases.h"
#include "host/clock.h"
#include "host/components.h"
#include "host/counting.h"
#include "host/drop_error.h"
#include "host/handle_contents.h"
#include "kinemo/calls/standard.h"
#include "kinemo/errors.h"
#include "update/other_applications.h"
#include "update/packages/package_list.h"
#include "update/preference_atoms.h"
#include "update/responses.h"
#include "update/state.h"
#include "update/texts.h"

namespace {

struct DeferredActionInfo {
  std::uint32_t flags = 0;
  OSType locatorKind = 0, parameterKind = 0;
  std::string locator, parameter;

  bool isFor(const DeferredActionInfo& other) const {
    return locatorKind == other.locatorKind && locator == other.locator;
  }
  bool operator==(const DeferredActionInfo& other) const {
    return isFor(other) && parameterKind == other.parameterKind && parameter == other.parameter;
  }
  ComponentLocator head() const {
    ComponentLocator head{};
    std::memcpy(&head, locator.data(), std::min(locator.size(), sizeof head));
    return head;
  }
};

bool readNumber(KMAtomContainer list, KMAtom action, KMAtomType type, std::uint32_t* value) {
  const KMAtom atom = KMFindChildByID_priv(list, action, type, 1, nullptr);
  Big<std::uint32_t> stored;
  if (!atom || KMCopyAtomDataToPtr_priv(list, atom, false, sizeof stored, &stored, nullptr) != noErr)
    return false;
  *value = stored;
  return true;
}

// Nothing for one that is damaged, or has had its turn.
std::optional<DeferredActionInfo> getDeferredActionInfo(KMAtomContainer list, KMAtom action) {
  DeferredActionInfo info;
  std::uint32_t isBooked = 0;
  if (!readNumber(list, action, 'book', &isBooked) || isBooked ||
      !readNumber(list, action, 'flag', &info.flags) ||
      !readNumber(list, action, 'loct', &info.locatorKind) ||
      !readNumber(list, action, 'prmt', &info.parameterKind) ||
      !getAtomText(list, action, 'locd', INT32_MAX, &info.locator) ||
      (info.parameterKind && !getAtomText(list, action, 'prmd', INT32_MAX, &info.parameter)))
    return {};
  return info;
}

// A block that begins with its size.
OSErr readBlock(Word address, std::size_t least, std::string* bytes) {
  const char* const block = address.to<const char*>();
  Big<std::uint32_t> size;
  if (!block) return paramErr;
  std::memcpy(&size, block, sizeof size);
  if (size < least || size > INT32_MAX) return paramErr;
  bytes->assign(block, size);
  return noErr;
}

OSErr addAction(KMAtomContainer list, const DeferredActionInfo& info) {
  KMAtom action = 0;
  OSErr error = KMInsertChild_priv(list, rootAtom, 'mi$$', 0, 0, 0, nullptr, &action);
  const auto add = [&](KMAtomType type, const void* data, std::size_t size) {
    if (error == noErr)
      error = KMInsertChild_priv(list, action, type, 1, 0, static_cast<std::int32_t>(size), data, nullptr);
  };
  const auto addNumber = [&](KMAtomType type, std::uint32_t value) {
    const Big<std::uint32_t> stored = value;
    add(type, &stored, sizeof stored);
  };
  addNumber('book', 0);
  addNumber('flag', info.flags);
  addNumber('loct', info.locatorKind);
  add('locd', info.locator.data(), info.locator.size());
  addNumber('prmt', info.parameterKind);
  if (info.parameterKind) add('prmd', info.parameter.data(), info.parameter.size());
  if (error != noErr && action) dropError("it was just made", KMRemoveAtom_priv(list, action));
  return error;
}

std::vector<DeferredActionInfo> readActions(KMAtomContainer list) {
  std::vector<DeferredActionInfo> actions;
  const std::int16_t count = KMCountChildrenOfType_priv(list, rootAtom, 'mi$$');
  for (const std::int16_t i : upTo(count)) {
    if (auto info = getDeferredActionInfo(list, KMFindChildByIndex_priv(list, rootAtom, 'mi$$', i, nullptr)))
      actions.push_back(std::move(*info));
  }
  return actions;
}

ComponentInstance openComponentOf(const DeferredActionInfo& action) {
  const ComponentLocator head = action.head();
  if (head.size > action.locator.size()) return nullptr;
  Component component = reinterpret_cast<Component>(static_cast<std::uintptr_t>(head.component.value()));
  if (!component) {
    const StoredDescription& d = head.description;
    const ComponentDescription wanted{d.type, d.subtype, d.manufacturer, d.flags, d.flagsMask};
    component = FindNextComponent(nullptr, &wanted);
  }
  ComponentInstance instance = nullptr;
  return component && OpenAComponent(component, &instance) == noErr ? instance : nullptr;
}

// The selector under which the component knows a message.
std::optional<std::int16_t> selectorOf(const DeferredActionInfo& action, OSType message) {
  const std::uint64_t count = action.head().messageCount.value();
  for (std::uint64_t i = 0; i < count; ++i) {
    const std::size_t place = sizeof(ComponentLocator) + i * sizeof(LocatorMessage);
    if (place + sizeof(LocatorMessage) > action.locator.size()) break;
    LocatorMessage entry;
    std::memcpy(&entry, action.locator.data() + place, sizeof entry);
    if (entry.message == message) return static_cast<std::int16_t>(entry.selector.value());
  }
  return {};
}

// The kind of the parameter, then the parameter.
void callDeferredActionComponent(ComponentInstance instance, OSType message,
                                 const DeferredActionInfo& action) {
  const auto selector = instance ? selectorOf(action, message) : std::nullopt;
  if (!selector) return;
  std::string bytes = action.parameter;
  OwnedHandle copy;
  Word parameter = 0;
  if (action.parameterKind == 'hndl') {
    if (makeTextHandle(bytes, copy.out()) != noErr) return;
    parameter = Handle{copy};
  } else if (action.parameterKind == 'pntr') {
    parameter = bytes.data();
  } else if (action.parameterKind != 0) {
    return;
  }
  constexpr std::size_t parameterBytes = 2 * sizeof(Word);
  host_detail::CallBlock<parameterBytes> call;
  call.header = {0, parameterBytes, *selector};
  host_detail::putSlot<Word>(call.contents, parameter);
  host_detail::putSlot<Word>(call.contents + sizeof(Word), action.parameterKind);
  std::memcpy(call.contents + parameterBytes, &instance, sizeof instance);
  CallComponentDispatch(&call.header);
}

// Takes the first action out that goes on with the last one's component, or else the first of all.
std::optional<DeferredActionInfo> findNextDeferredAction(std::vector<DeferredActionInfo>* actions,
                                                         const DeferredActionInfo* last,
                                                         bool* isSameComponent) {
  auto next = actions->end();
  *isSameComponent = false;
  if (last && !(last->head().flags & ComponentLocator::runsAlone)) {
    next =
        std::find_if(actions->begin(), actions->end(), [&](const auto& each) { return each.isFor(*last); });
    *isSameComponent = next != actions->end();
  }
  if (next == actions->end()) next = actions->begin();
  if (next == actions->end()) return {};
  DeferredActionInfo found = std::move(*next);
  actions->erase(next);
  return found;
}

// The number of a folder in an FSSpec is good for one process only.
OSErr addAliases(KMAtomContainer container, KMAtom parent, std::string_view files) {
  OSErr error = noErr;
  for (KMAtomID id = 1; error == noErr && files.size() >= sizeof(FSSpec); ++id) {
    FSSpec file;
    std::memcpy(&file, files.data(), sizeof file);
    files.remove_prefix(sizeof file);
    OwnedHandle alias;
    error = NewAliasMinimal(&file, alias.out());
    if (error != noErr) break;
    const HandleLock lock(alias);
    error = KMInsertChild_priv(container, parent, 'alis', id, 0,
                               static_cast<std::int32_t>(QRMemGetHandleSize(alias)), *Handle{alias}, nullptr);
  }
  return error;
}

OSErr add(std::uint32_t flags, OSType locatorKind, Word locator, OSType parameterKind, Word parameter) {
  constexpr std::uint32_t addsAgain = 0x1, leavesTimeOpen = 0x4;
  DeferredActionInfo info;
  info.flags = flags;
  info.locatorKind = locatorKind;
  info.parameterKind = parameterKind;
  OSErr error =
      locatorKind == 'cmpt' ? readBlock(locator, sizeof(ComponentLocator), &info.locator) : OSErr{paramErr};
  if (error != noErr) return error;
  if (parameterKind == 'hndl' && parameter != Word()) {
    info.parameter = bytesIn(parameter.to<Handle>());
  } else if (parameterKind != 0) {
    error = parameterKind == 'pntr' ? readBlock(parameter, sizeof(std::uint32_t), &info.parameter)
                                    : OSErr{paramErr};
    if (error != noErr) return error;
  }
  KMAtomContainer& list = updateState().deferredActions;
  if (!list) error = KMNewAtomContainer_priv(&list);
  if (error != noErr) return error;
  if (!(flags & addsAgain)) {
    for (const DeferredActionInfo& other : readActions(list)) {
      if (other == info) return noErr;
    }
  }
  error = addAction(list, info);
  if (error == noErr && !(flags & leavesTimeOpen)) {
    EventLoopResponse& response = updateState().deferredAction;
    if (!response.procedure) updateState().flags |= userWasTold;
    constexpr double delay = 2;
    response.arm(elResponseDeferredAction, delay);
  }
  return error;
}

}  // namespace

OSErr KMAddDeferredAction_priv(std::uint32_t flags, OSType locatorKind, Word locator, OSType parameterKind,
                               Word parameter) {
  if (!isUpdateThread()) return noErr;
  return withoutExceptions([&] { return add(flags, locatorKind, locator, parameterKind, parameter); });
}

void runDeferredActions() {
  withoutExceptions([] {
    KMAtomContainer& list = updateState().deferredActions;
    if (!list) return;
    std::vector<DeferredActionInfo> actions = readActions(list);
    dropError("a root has none that cannot go", KMRemoveChildren_priv(list, rootAtom));
    OwnedInstance instance;
    std::optional<DeferredActionInfo> last;
    for (;;) {
      bool isSameComponent = false;
      auto next = findNextDeferredAction(&actions, last ? &*last : nullptr, &isSameComponent);
      if (!next || !isSameComponent) {
        if (last) callDeferredActionComponent(instance, 'dend', *last);
        instance.reset();
      }
      if (!next) break;
      if (!isSameComponent) {
        instance.reset(openComponentOf(*next));
        callDeferredActionComponent(instance, 'dbeg', *next);
      }
      callDeferredActionComponent(instance, 'defr', *next);
      last = std::move(next);
    }
  });
}

OSErr getDeferredFiles(KMAtomContainer container, KMAtom operation, Handle* files) {
  return withoutExceptions([&] {
    std::string specs;
    const std::int16_t count = KMCountChildrenOfType_priv(container, operation, 'alis');
    // Whoever makes an operation by itself need not know of the aliases.
    if (count == 0) getAtomText(container, operation, 'dfdt', INT32_MAX, &specs);
    for (const std::int16_t i : upTo(count)) {
      const OwnedHandle alias(QRMemNewHandle(0));
      const KMAtom atom = KMFindChildByIndex_priv(container, operation, 'alis', i, nullptr);
      FSSpec file;
      if (!alias) return OSErr{memFullErr};
      if (KMCopyAtomDataToHandle_priv(container, atom, alias) == noErr &&
          ResolveAlias(nullptr, alias, &file, nullptr) == noErr)
        specs.append(reinterpret_cast<const char*>(&file), sizeof file);
    }
    return makeTextHandle(specs, files);
  });
}

OSErr SendDeferredOperationToUpdaterApp(OSType operation, Handle data) {
  PreferenceAtoms updater('updt', Preferences::toChange);
  OSErr error = updater.error();
  std::uint32_t now = 0;
  GetDateTime(&now);
  const Big<std::uint32_t> time = now;
  const Big<OSType> code = operation;
  KMAtom run = 0;
  if (error == noErr) error = updater.set('run!', nullptr, 0, &run);
  const auto add = [&](KMAtomType type, const void* bytes, std::size_t size) {
    if (error == noErr)
      error = KMInsertChild_priv(updater.container(), run, type, 1, 0, static_cast<std::int32_t>(size), bytes,
                                 nullptr);
  };
  add('ldat', &time, sizeof time);
  add('dfop', &code, sizeof code);
  if (data) {
    const HandleLock lock(data);
    add('dfdt', *data, bytesIn(data).size());
    if (error == noErr && operation == 'inpf') error = addAliases(updater.container(), run, bytesIn(data));
  }
  if (error == noErr) error = updater.store();
  if (error == noErr) error = KMOpenUpdater_priv(0);
  if (error != noErr) {
    PreferenceAtoms left('updt', Preferences::toChange);
    left.remove('run!');
    dropError("the first error is told", left.store());
  }
  return error;
}
