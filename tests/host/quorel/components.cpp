/*
 * Checks the registry of components: searching, opening and closing, defaults, resources and use
 * from several threads. A registration lasts until it is taken away or the process ends, so tests
 * that run in one process share the registry. The first test expects exactly the 'plai' components
 * that it has made itself, which means that nothing may have registered that type before it. Where
 * operations need data of their own, the open operation sets the instance's storage, and the
 * registry hands that to later operations as their first parameter.
 */
#include "host/components.h"

#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "host/memory.h"

namespace {

// The version 7 and the name given here are compared again by the test that asks for a component's
// information.
Component registerPlain(OSType subtype, std::uint32_t flags = 0,
                        std::span<const ComponentOperation> operations = {}) {
  return RegisterComponent({{'plai', subtype, 'test', flags}, 7, "plain", operations});
}

// The component found last tells the search where to go on; null starts it at the front and also
// marks its end. The walk and CountComponents have to agree on what matches, which is checked for
// each search.
std::vector<OSType> subtypesFound(ComponentDescription wanted) {
  std::vector<OSType> found;
  for (Component c = nullptr; (c = FindNextComponent(c, &wanted));) {
    ComponentDescription is;
    GetComponentInfo(c, &is, nullptr);
    found.push_back(is.subtype);
  }
  EXPECT_EQ(CountComponents(&wanted), static_cast<std::int32_t>(found.size()));
  return found;
}

}  // namespace

TEST(Components, AreFoundByCodesAndFlagsInOrderOfRegistration) {
  registerPlain('one ', 1);
  const Component two = registerPlain('two ', 2);
  registerPlain('thre', 3 | componentIsMissingSoftware);
  RegisterComponent({{'else', 'one ', 'othr', 1}});
  using Codes = std::vector<OSType>;
  EXPECT_EQ(subtypesFound({'plai'}), (Codes{'one ', 'two ', 'thre'}));
  // The mask picks the flags that are compared. With 0xFF01 bit 0 has to be set: it is in 1 and 3,
  // but not in the 2 of 'two '.
  EXPECT_EQ(subtypesFound({'plai', 0, 0, 0xFF01, 1}), (Codes{'one ', 'thre'}));
  // A code of zero matches anything, so this finds the component of type 'else'. The 'one ' of
  // type 'plai' drops out by its manufacturer.
  EXPECT_EQ(subtypesFound({0, 'one ', 'othr'}), (Codes{'one '}));
  EXPECT_EQ(subtypesFound({'none'}), Codes{});

  // The search goes on behind a component that was taken away meanwhile.
  const std::uint32_t seed = GetComponentTypeModSeed('plai'), otherSeed = GetComponentTypeModSeed('else');
  EXPECT_EQ(UnregisterComponent(two), noErr);
  // Seeds are kept for each type: a client that remembers one can tell that its list of 'plai'
  // components is out of date, without being disturbed by changes to other types.
  EXPECT_NE(GetComponentTypeModSeed('plai'), seed);
  EXPECT_EQ(GetComponentTypeModSeed('else'), otherSeed);
  EXPECT_EQ(UnregisterComponent(two), invalidComponentErr);
  const ComponentDescription wanted{'plai'};
  ComponentDescription is;
  GetComponentInfo(FindNextComponent(two, &wanted), &is, nullptr);
  EXPECT_EQ(is.subtype, 'thre');
  while (const Component next = FindNextComponent(nullptr, &wanted)) UnregisterComponent(next);
  EXPECT_EQ(FindNextComponent(two, &wanted), nullptr);
  registerPlain('four');
  EXPECT_EQ(subtypesFound({'plai'}), Codes{'four'});
}

TEST(Components, TellThemselvesFromInstancesAndOtherNumbers) {
  const Component component = registerPlain('info');
  const OwnedInstance instance(OpenComponent(component));
  const OwnedHandle name(NewHandle(0));
  ComponentDescription is;
  ASSERT_EQ(GetComponentInfo(component, &is, name), noErr);
  // On return flagsMask is no mask but carries the component's number, and it does so too when the
  // question is put to an instance.
  EXPECT_EQ(Word(is.flagsMask), Word(component));
  EXPECT_EQ(std::string(*name, GetHandleSize(name)), "\5plain");
  ASSERT_EQ(GetComponentInfo(instance, &is, nullptr), noErr);
  EXPECT_EQ(Word(is.flagsMask), Word(component));
  EXPECT_TRUE(isOpenInstance(instance));
  EXPECT_FALSE(isOpenInstance(component));
  // The loop below expects 1, 2 and 3 to be refused, so no component may get such a small number.
  EXPECT_GT(Word(component).to<std::intptr_t>(), 3);
  EXPECT_EQ(GetComponentVersion(instance), 7u);
  EXPECT_EQ(CountComponentInstances(component), 1);
  EXPECT_EQ(GetComponentInstanceError(instance), noErr);
  SetComponentInstanceError(instance, -50);
  EXPECT_EQ(GetComponentInstanceError(instance), -50);
  // The error belongs to a single instance, so a component has none to give. The refcon below is
  // the component's and can be read through its instance.
  EXPECT_EQ(GetComponentInstanceError(component), invalidComponentErr);
  SetComponentRefcon(component, &is);
  EXPECT_EQ(GetComponentRefcon(instance), Word(&is));
  for (const Word other : {Word(0), Word(1), Word(2), Word(3), Word(-1), Word(&is)}) {
    EXPECT_EQ(GetComponentInfo(other.to<Component>(), &is, nullptr), invalidComponentErr);
    EXPECT_EQ(GetComponentInstanceError(other.to<Component>()), invalidComponentErr);
    EXPECT_FALSE(isOpenInstance(other));
  }
}

TEST(Components, OpenAndCloseKeepTheStorageAndTheirErrors) {
  // These are static because the lambdas become template arguments of receiveCall and therefore
  // cannot capture anything.
  static OSErr openError, closeError;
  static std::string calls;
  const auto open = [](Word, ComponentInstance self) {
    SetComponentInstanceStorage(self, &calls);
    return openError;
  };
  const auto close = [](std::string* storage, ComponentInstance) {
    *storage += "closed ";
    return closeError;
  };
  const auto call = [](std::string* storage) {
    *storage += "called ";
    return 5;
  };
  static constexpr ComponentOperation operations[] = {{openComponentSelector, receiveCall<open>},
                                                      {closeComponentSelector, receiveCall<close>},
                                                      {3, receiveCall<call>}};
  const Component component = registerPlain('stor', 0, operations);
  ComponentInstance instance;
  openError = -43;
  EXPECT_EQ(OpenAComponent(component, &instance), -43);
  // The variable had no value before, so the null comes from OpenAComponent. The instance that was
  // made for the open operation must not be counted any longer either.
  EXPECT_EQ(instance, nullptr);
  EXPECT_EQ(CountComponentInstances(component), 0);

  openError = noErr;
  ASSERT_EQ(OpenAComponent(component, &instance), noErr);
  // A component in an instance's place is opened for the call.
  EXPECT_EQ(callComponent<3>(component), 5);
  // The instance opened for this one call is closed right after it, while the other one stays
  // open. There is no further "closed " in front, so the close operation did not run for the
  // opening that failed.
  EXPECT_EQ(calls, "called closed ");
  // An instance outlives its component.
  UnregisterComponent(component);
  EXPECT_EQ(OpenComponent(component), nullptr);
  EXPECT_EQ(callComponent<3>(instance), 5);
  closeError = -36;
  // The error is passed on, but the instance is gone all the same: closing it again finds nothing,
  // and the close operation does not run a second time.
  EXPECT_EQ(CloseComponent(instance), -36);
  EXPECT_EQ(CloseComponent(instance), invalidComponentErr);
  EXPECT_EQ(calls, "called closed called closed ");
}

TEST(Components, ARestrictedThreadOpensOnlyThreadSafeOnes) {
  const Component safe = registerPlain('safe', componentIsThreadSafe), unsafe = registerPlain('unsa');
  ComponentInstance instance;
  // The mode holds for the calling thread alone. The new thread below starts with 0 and may open
  // the component that is refused here.
  QRSetComponentsThreadMode(1);
  EXPECT_EQ(OpenAComponent(unsafe, &instance), componentNotThreadSafeErr);
  EXPECT_EQ(OpenAComponent(safe, &instance), noErr);
  CloseComponent(instance);
  std::thread([&] {
    EXPECT_EQ(QRGetComponentsThreadMode(), 0);
    EXPECT_TRUE(OwnedInstance(OpenComponent(unsafe)));
  }).join();
}

TEST(Components, TheDefaultIsTheMarkedOneElseTheFirst) {
  const auto opened = [](OSType subtype) {
    const OwnedInstance instance(OpenDefaultComponent('dflt', subtype));
    ComponentDescription is{};
    GetComponentInfo(instance, &is, nullptr);
    return is.manufacturer;
  };
  RegisterComponent({{'dflt', 'a', 'one '}});
  const Component two = RegisterComponent({{'dflt', 'a', 'two '}});
  const Component other = RegisterComponent({{'dflt', 'b', 'othr'}});
  EXPECT_EQ(opened('a'), 'one ');
  // This changes the choice among components of subtype 'a'. A request without a subtype still
  // gets the first one registered, until a default for any subtype is set.
  SetDefaultComponent(two, 2);
  EXPECT_EQ(opened('a'), 'two ');
  EXPECT_EQ(opened(0), 'one ');
  SetDefaultComponent(other, defaultForAnySubtype);
  EXPECT_EQ(opened(0), 'othr');
  ComponentInstance none;
  // A default for any subtype does not help a request that names a subtype nobody has registered.
  EXPECT_EQ(OpenADefaultComponent('dflt', 'c', &none), invalidComponentErr);
}

TEST(Components, PublicResourcesAreCopied) {
  using std::string_view_literals::operator""sv;
  // The string list says that it has three strings: "a", an empty one, and one that claims five
  // bytes where two are left.
  const ComponentResource resources[] = {{'STR#', 5, "\0\3\1a\0\5hi"sv}, {'thng', 1, ""sv}};
  const Component component = RegisterComponent({{'rsrc'}, 0, "", {}, resources});
  Handle copy;
  // An empty resource is a success with a handle of size 0, and the copy is the caller's to
  // dispose of. For a missing resource the handle is set to null.
  ASSERT_EQ(GetComponentPublicResource(component, 'thng', 1, &copy), noErr);
  EXPECT_EQ(GetHandleSize(copy), 0);
  DisposeHandle(copy);
  EXPECT_EQ(GetComponentPublicResource(component, 'thng', 2, &copy), resNotFound);
  EXPECT_EQ(copy, nullptr);
  Str255 text;
  EXPECT_EQ(GetComponentIndString(component, text, 5, 1), noErr);
  EXPECT_EQ(text[0], 1);
  EXPECT_EQ(text[1], 'a');
  EXPECT_EQ(GetComponentPublicIndString(component, text, 5, 2), noErr);
  // An empty string is found like any other; what tells it from a missing one is the result, not
  // the length.
  EXPECT_EQ(text[0], 0);
  // The third string is cut off, and there is no fourth.
  for (const std::int16_t index : {3, 4, 0})
    EXPECT_EQ(GetComponentIndString(component, text, 5, index), resNotFound);
}

// Instances are called while others are opened, closed and registered: a number that is out of date must
// never reach the instance that has taken its place.
TEST(ComponentsThreads, CallsRunWhileOthersComeAndGo) {
  // The storage holds the instance's own number, so a call's answer names the instance that it has
  // reached.
  const auto open = [](Word, ComponentInstance self) {
    SetComponentInstanceStorage(self, self);
    return noErr;
  };
  const auto itself = [](Word storage) { return storage; };
  static constexpr ComponentOperation operations[] = {{openComponentSelector, receiveCall<open>},
                                                      {1, receiveCall<itself>}};
  const Component component = registerPlain('busy', 0, operations);
  std::atomic<ComponentInstance> current = OpenComponent(component);
  std::atomic<bool> done = false;
  std::vector<std::thread> callers;
  for (int i = 0; i < 3; ++i) {
    callers.emplace_back([&] {
      while (!done) {
        // The shared variable is read once, because the call and the comparison have to speak of
        // the same number.
        const ComponentInstance instance = current;
        const ComponentResult result = callComponent<1>(instance);
        // Two answers are right: the instance was closed before the call got to it, or the call
        // reached it. The number of another instance would mean that a place had been mixed up
        // with its new owner.
        ASSERT_TRUE(result == badInstance || Word(result) == Word(instance));
      }
    });
  }
  for (int i = 0; i < 70000; ++i) {
    // The new instance is opened before the old one is closed, so callers find an open one in
    // current, or hold one that is just being closed.
    const ComponentInstance old = current.exchange(OpenComponent(component));
    CloseComponent(old);
    // Now and then the list of components changes as well, while calls are looking things up.
    if (i % 1000 == 0) UnregisterComponent(registerPlain('brie'));
  }
  done = true;
  for (std::thread& caller : callers) caller.join();
  CloseComponent(current);
}
