/*
 * Checks a registry of data object classes and the life of their instances. Test classes add a
 * letter to one shared string whenever they are created, asked or finalised, so that string shows
 * the order in which the library walks a chain: downwards from the topmost class to create,
 * upwards to finalise and to answer messages. Each test takes the string before a step that it
 * wants to look at alone. Several tests register 'a' without removing it, and a second
 * registration is refused, so they need a fresh registry, such as a process of their own.
 */
#include "kinemo/data_objects.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/testing/memory.h"

namespace {

std::string events;

// A class that notes what happens to it under its letter, and answers messages with its own identifier.
struct TestClass {
  char letter;
  // The message identifier this class answers, with 100 plus its letter. For A that is 165.
  OSType answers;
  // When false, the class leaves the pass-up flag as it found it, and the walk stops there.
  bool passesUp = true;
};

std::int32_t create(KMDataObject, void* data, KMDataObjectPropertyItemSet*, Word refCon) {
  const auto* c = refCon.to<const TestClass*>();
  events += c->letter;
  *static_cast<char*>(data) = c->letter;
  // The letter X stands for a class that cannot be created. It fails after noting the event and
  // marking its data, so the clean-up can be watched too.
  return c->letter == 'X' ? -7 : 0;
}
void finalise(KMDataObject, void* data, Word refCon) {
  // Adding 32 turns an ASCII capital into its small letter: A is 65 and a is 97. Capitals
  // therefore mean created or asked, and small letters mean finalised.
  events += static_cast<char>(refCon.to<const TestClass*>()->letter + 32);
  // Each class in a chain has a data block of its own, so A still finds its A after B has written.
  // Zero is allowed because one test clears the byte on purpose.
  EXPECT_TRUE(*static_cast<char*>(data) == refCon.to<const TestClass*>()->letter ||
              *static_cast<char*>(data) == 0);
}
std::int32_t copy(KMDataObject, const void* from, KMDataObject, void* to, Word) {
  *static_cast<char*>(to) = *static_cast<const char*>(from);
  return 0;
}
bool equal(KMDataObject, const void* a, KMDataObject, const void* b, Word) {
  return *static_cast<const char*>(a) == *static_cast<const char*>(b);
}
std::int32_t dispatch(KMDataObject, void*, OSType, OSType id, void*, bool* passUp, Word refCon) {
  const auto* c = refCon.to<const TestClass*>();
  events += c->letter;
  if (id == c->answers) return 100 + c->letter;
  if (c->passesUp) *passUp = true;
  return -2195;
}
std::uint32_t size(KMDataObjectPropertyItemSet*, Word) { return 5; }

// The address of c becomes the reference value of the callbacks, so it must outlive the class and
// its instances. That is why the test classes are constants outside the tests.
KMDataObjectClass registerClass(OSType id, OSType superclass, const TestClass& c, OSErr expected = 0) {
  KMDataObjectClassCallbacks callbacks{};
  callbacks.create = create;
  callbacks.finalize = finalise;
  callbacks.copy = copy;
  callbacks.equal = equal;
  callbacks.dispatch = dispatch;
  callbacks.instanceSize = size;
  KMDataObjectClass made = nullptr;
  EXPECT_EQ(KMDataObjectRegisterClass(&made, nullptr, superclass, id, "test", 4, 0, &callbacks, &c),
            expected);
  return made;
}

std::string takeEvents() { return std::exchange(events, {}); }

const TestClass a{'A', 'toA '}, b{'B', 'toB '}, silent{'S', 0, false}, failing{'X', 0};

}  // namespace

TEST(DataObjects, ClassesFormChains) {
  KMDataObjectClass classA = registerClass('a', 0, a);
  KMDataObjectClass classB = registerClass('b', 'a', b);
  // The first of these is refused because the identifier is taken, the second because its
  // superclass does not exist.
  registerClass('a', 0, a, -3031);
  registerClass('c', 'none', a, -3030);

  KMDataObject object = nullptr;
  ASSERT_EQ(KMDataObjectCreateInstance(&object, 'b', nullptr, nullptr), 0);
  EXPECT_EQ(takeEvents(), "AB");
  void* data = nullptr;
  EXPECT_EQ(KMDataObjectGetDataPtr(object, &data), 0);
  // The pointer leads to the block of the object's own class, not to that of the class above.
  EXPECT_EQ(*static_cast<char*>(data), 'B');
  EXPECT_TRUE(KMDataObjectIsKindOfClass(object, 'a'));
  EXPECT_FALSE(KMDataObjectIsMemberOfClass(object, 'a'));
  // B is asked first, does not know the message and passes it up to A.
  EXPECT_EQ(KMDataObjectSendMessage(object, 'test', 'toA ', nullptr), 100 + 'A');
  EXPECT_EQ(takeEvents(), "BA");
  // The walk begins at 'a', so B, the one class that knows this message, is left out.
  EXPECT_EQ(KMDataObjectSendMessageToInstanceOfClass(object, 'a', 'test', 'toB ', nullptr), noSuchProperty);
  EXPECT_EQ(takeEvents(), "A");

  KMDataObject copied = nullptr;
  ASSERT_EQ(KMDataObjectCopy(&copied, object, nullptr), 0);
  EXPECT_TRUE(MREqual(object, copied));
  KMDataObjectGetDataPtr(copied, &data);
  *static_cast<char*>(data) = 0;
  // Equality compares the data of the classes, so clearing one byte of the copy is enough to tell
  // the two apart.
  EXPECT_FALSE(MREqual(object, copied));
  MRRelease(copied);
  // These come from releasing the copy. No capitals precede them: copying fills the new blocks
  // through the copy callback and does not call create.
  EXPECT_EQ(takeEvents(), "ba");

  // An unregistered class serves the instances that there are; its identifier is free.
  EXPECT_EQ(KMDataObjectUnregisterClass(classA), 0);
  EXPECT_EQ(KMDataObjectUnregisterClass(classA), noSuchDataObjectClass);
  KMDataObject refused = nullptr;
  // The class 'b' is still registered, but its chain is broken, so neither a new instance nor a
  // copy can be made.
  EXPECT_EQ(KMDataObjectCreateInstance(&refused, 'b', nullptr, nullptr), noSuchDataObjectClass);
  EXPECT_EQ(KMDataObjectCopy(&refused, object, nullptr), noSuchDataObjectClass);
  KMDataObjectClass again = registerClass('a', 0, a);
  // The old object still answers through the class it was made with. A second 'a' under the same
  // identifier does not disturb that.
  EXPECT_EQ(KMDataObjectSendMessage(object, 'test', 'toA ', nullptr), 100 + 'A');
  EXPECT_EQ(KMDataObjectUnregisterClass(classB), 0);
  takeEvents();
  MRRelease(object);
  EXPECT_EQ(takeEvents(), "ba");
  EXPECT_EQ(KMDataObjectUnregisterClass(again), 0);
}

TEST(DataObjects, AClassThatDoesNotPassUpEndsTheWalk) {
  registerClass('a', 0, a);
  registerClass('s', 'a', silent);
  registerClass('x', 'a', failing);
  KMDataObject object = nullptr;
  ASSERT_EQ(KMDataObjectCreateInstance(&object, 's', nullptr, nullptr), 0);
  // The silent class neither answers nor passes up, so A is not asked although it knows this
  // message.
  EXPECT_EQ(KMDataObjectSendMessage(object, 'test', 'toA ', nullptr), noSuchProperty);
  MRRelease(object);
  takeEvents();
  EXPECT_EQ(KMDataObjectCreateInstance(&object, 'x', nullptr, nullptr), -7);
  EXPECT_EQ(object, nullptr);
  // A is created, then X fails with -7. Both are finalised in reverse order, including the one
  // that failed, and the caller's pointer is null.
  EXPECT_EQ(takeEvents(), "AXxa");
}

// A document that closes when it hears of that.
TEST(DataObjects, MayGoWhileTheyAnswer) {
  KMDataObjectClassCallbacks callbacks{};
  callbacks.create = create;
  callbacks.finalize = finalise;
  callbacks.instanceSize = size;
  callbacks.dispatch = [](KMDataObject object, void*, OSType, OSType, void*, bool* passUp,
                          Word) -> std::int32_t {
    // This gives up the one reference there is while the message is still on its way through the
    // object.
    MRRelease(object);
    *passUp = true;
    return noSuchProperty;
  };
  registerClass('a', 0, a);
  KMDataObjectClass made = nullptr;
  ASSERT_EQ(KMDataObjectRegisterClass(&made, nullptr, 'a', 'gone', nullptr, 0, 0, &callbacks, &b), 0);
  KMDataObject object = nullptr;
  ASSERT_EQ(KMDataObjectCreateInstance(&object, 'gone', nullptr, nullptr), 0);
  takeEvents();
  EXPECT_EQ(KMDataObjectSendMessage(object, 'test', 'toA ', nullptr), 100 + 'A');
  // The object outlives the walk: A answers, and after that B and A are finalised. The reference
  // value is b, hence the small b.
  EXPECT_EQ(takeEvents(), "Aba") << "the class above answers first";
}

TEST(DataObjects, MayGoWhileTheyAreCopied) {
  KMDataObjectClassCallbacks callbacks{};
  callbacks.finalize = [](KMDataObject, void*, Word) { events += 'f'; };
  callbacks.instanceSize = size;
  callbacks.copy = [](KMDataObject source, const void*, KMDataObject, void*, Word isRoot) -> std::int32_t {
    events += 'c';
    // Both classes share these callbacks, and the reference value tells them apart. Just the root
    // releases the source, so that it is released once.
    if (isRoot.to<bool>()) MRRelease(source);
    return 0;
  };
  KMDataObjectClass made = nullptr;
  ASSERT_EQ(KMDataObjectRegisterClass(&made, nullptr, 0, 'root', nullptr, 0, 0, &callbacks, true), 0);
  ASSERT_EQ(KMDataObjectRegisterClass(&made, nullptr, 'root', 'leaf', nullptr, 0, 0, &callbacks, false), 0);
  KMDataObject object = nullptr, copied = nullptr;
  ASSERT_EQ(KMDataObjectCreateInstance(&object, 'leaf', nullptr, nullptr), 0);
  takeEvents();
  EXPECT_EQ(KMDataObjectCopy(&copied, object, nullptr), 0);
  // Both classes copy before either is finalised, so the source is held until the copy is
  // complete. The two f belong to the source, as the copy is still alive.
  EXPECT_EQ(takeEvents(), "ccff");
  MRRelease(copied);
}

// Else no metadata could be made, and no film could be opened.
TEST(DataObjects, TheLibrarysClassesAreThereBeforeAClientsOwn) {
  for (const OSType id : {'meta', 'movq', 'imag', 'gvrt'}) registerClass(id, 0, a, dataObjectClassExists);
}

// The first call registers the library's own classes.
TEST(DataObjects, ClassesThatFoundNoMemoryComeLater) {
  // Each round lets a later allocation fail. The loop ends with the first round that gets through
  // before its failure is due, so every allocation on the way has had its turn.
  for (int n = 1;; ++n) {
    Owned<KMDataObject> colour;
    const MemoryFailure failure(n);
    const std::int32_t error = KMDataObjectCreateInstance(colour.out(), 'cRGB', nullptr, nullptr);
    // An error is excused only if memory really ran out in this round. A later round must be able
    // to make up for what an earlier one could not register.
    EXPECT_TRUE(error == 0 || failure.happened()) << n;
    if (!failure.happened()) break;
  }
}

TEST(DataObjects, RectanglesHaveProperties) {
  Rect rect{10, 20, 30, 40};
  KMDataObjectPropertyItem initial{0, 'rect', 'gvrt', sizeof rect, &rect, 0, 0};
  KMDataObjectPropertyItemSet items{1, &initial};
  KMDataObject object = nullptr;
  ASSERT_EQ(KMDataObjectCreateInstance(&object, 'gvrt', nullptr, &items), 0);
  std::int16_t number = 0;
  EXPECT_EQ(KMDataObjectGetProperty(object, 0, 'widt', nullptr, 2, &number, nullptr), 0);
  // The fields are top, left, bottom and right, so the width is 40 - 20.
  EXPECT_EQ(number, 20);
  // It keeps its size on the way from one end of the coordinates to the other.
  for (const std::int16_t left : {INT16_MIN, INT16_MAX, 0})
    EXPECT_EQ(KMDataObjectSetProperty(object, 0, 'left', 'shor', 2, &left), 0);
  // Vertical comes first. Setting a corner moves the rectangle and keeps its size of 20 by 20, so
  // the top becomes 40 - 20 = 20 and the left 50 - 20 = 30.
  const Point corner{40, 50};
  EXPECT_EQ(KMDataObjectSetProperty(object, 0, 'btrt', 'GVpt', 4, &corner), 0);
  EXPECT_EQ(KMDataObjectGetProperty(object, 0, 'rect', nullptr, 8, &rect, nullptr), 0);
  EXPECT_EQ(rect, (Rect{20, 30, 40, 50}));
  KMDataObjectPropertyItem tooSmall{0, 'rect', 0, 4, &rect, 0, 0};
  items.items = &tooSmall;
  // The call as a whole succeeds, and the failure stands in the item. The single call below
  // returns the same error directly.
  EXPECT_EQ(KMDataObjectGetPropertiesBulk(object, &items), 0);
  EXPECT_EQ(tooSmall.result, bufferTooSmall);
  EXPECT_EQ(KMDataObjectGetProperty(object, 0, 'rect', nullptr, 4, &rect, nullptr), bufferTooSmall);
  EXPECT_EQ(KMDataObjectGetProperty(object, 0, 'none', nullptr, 8, &rect, nullptr), noSuchProperty);
  EXPECT_EQ(KMDataObjectSetProperty(object, 0, 'left', 'GVpt', 2, &number), paramErr);
  EXPECT_EQ(KMDataObjectSetProperty(object, 0, 'none', 'shor', 2, &number), noSuchProperty);
  KMDataObject copied = nullptr;
  // Objects of this class cannot be copied.
  EXPECT_EQ(KMDataObjectCopy(&copied, object, nullptr), paramErr);
  MRRelease(object);
}

// A class comes and goes while other threads make instances of a class below it.
TEST(DataObjectsThreads, ClassesGoWhileInstancesAreMade) {
  // No callback here may touch the shared event string, as the threads would write to it without a
  // lock.
  KMDataObjectClassCallbacks callbacks{};
  callbacks.instanceSize = size;
  callbacks.copy = copy;
  const auto add = [&](OSType id, OSType superclass) {
    KMDataObjectClass made = nullptr;
    EXPECT_EQ(KMDataObjectRegisterClass(&made, nullptr, superclass, id, "", 0, 0, &callbacks, 0), 0);
    return made;
  };
  add('root', 0);
  std::vector<std::thread> makers;
  for (int i = 0; i < 3; ++i) {
    makers.emplace_back([] {
      for (int round = 0; round < 2000; ++round) {
        Owned<KMDataObject> object, copied;
        const std::int32_t error = KMDataObjectCreateInstance(object.out(), 'leaf', nullptr, nullptr);
        // Whether 'leaf' is registered at this moment is chance, so both outcomes are right, but
        // no other error is.
        EXPECT_TRUE(error == 0 || error == -3030);
        // The result is not checked, because the class may have gone since the object was made.
        if (error == 0) KMDataObjectCopy(copied.out(), object, nullptr);
        // An instance keeps its chain even when its class has been unregistered meanwhile. Without
        // an instance, the null object is of no class.
        EXPECT_EQ(KMDataObjectIsKindOfClass(object, 'root'), error == 0);
      }
    });
  }
  for (int round = 0; round < 2000; ++round) EXPECT_EQ(KMDataObjectUnregisterClass(add('leaf', 'root')), 0);
  for (std::thread& maker : makers) maker.join();
}
