#include "kinemo/property_listeners.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "dataobjects/property_listeners.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/testing/memory.h"

namespace {

using Collection = Owned<KMComponentPropertyListenerCollection>;

// Each listener writes its reference constant, the property and the notifier here, then does `then`.
std::string heard;
std::function<void(char)> then;

std::string textOf(OSType code) {
  return {static_cast<char>(code >> 24), static_cast<char>(code >> 16), static_cast<char>(code >> 8),
          static_cast<char>(code)};
}
void listen(Word notifier, OSType, OSType property, Word refCon) {
  heard += refCon.to<char>() + textOf(property) + std::to_string(notifier.to<int>()) + " ";
  if (then) then(refCon.to<char>());
}
std::string takeHeard() { return std::exchange(heard, {}); }

class PropertyListeners : public testing::Test {
 protected:
  Collection collection;
  void SetUp() override {
    ASSERT_EQ(KMComponentPropertyListenerCollectionCreate(nullptr, nullptr, collection.out()), 0);
  }
  void TearDown() override { then = nullptr; }

  OSErr add(OSType property, char name) {
    return KMComponentPropertyListenerCollectionAddListener(collection, 'movi', property, listen, name);
  }
  OSErr addDeferred(OSType property, char name) {
    return KMComponentPropertyListenerCollectionAddDeferredListener(collection, 'movi', property, listen,
                                                                    name);
  }
  OSErr remove(OSType property, char name) {
    return KMComponentPropertyListenerCollectionRemoveListener(collection, 'movi', property, listen, name);
  }
  OSErr notify(int notifier, OSType property, Word filterData = 0, std::uint32_t flags = 0) {
    return KMComponentPropertyListenerCollectionNotifyListeners(collection, notifier, 'movi', property,
                                                                filterData, flags);
  }
  std::string deliver() {
    EXPECT_EQ(KMComponentPropertyListenerCollectionDispatchDeferredIfNeeded(collection), 0);
    return takeHeard();
  }
};

}  // namespace

TEST_F(PropertyListeners, HearOfTheirPropertyInOrder) {
  EXPECT_TRUE(KMComponentPropertyListenerCollectionIsEmpty(collection));
  for (char name : {'a', 'b', 'a'}) EXPECT_EQ(add('rate', name), 0);
  EXPECT_EQ(add('volu', 'c'), 0);
  EXPECT_EQ(notify(7, 'rate'), 0);
  EXPECT_EQ(takeHeard(), "arate7 brate7 ");
  EXPECT_EQ(notify(7, 'none'), 0);
  EXPECT_EQ(takeHeard(), "");

  EXPECT_EQ(remove('rate', 'a'), 0);
  EXPECT_EQ(remove('rate', 'a'), noSuchProperty);
  EXPECT_TRUE(KMComponentPropertyListenerCollectionHasListenersForProperty(collection, 'movi', 'rate'));
  EXPECT_FALSE(KMComponentPropertyListenerCollectionHasListenersForProperty(collection, 'trak', 'rate'));
  EXPECT_EQ(remove('rate', 'b'), 0);
  EXPECT_FALSE(KMComponentPropertyListenerCollectionIsEmpty(collection));
  EXPECT_EQ(remove('volu', 'c'), 0);
  EXPECT_TRUE(KMComponentPropertyListenerCollectionIsEmpty(collection));
  EXPECT_FALSE(KMComponentPropertyListenerCollectionIsEmpty(nullptr));
}

// However many there are, and in whatever order they go.
TEST_F(PropertyListeners, KeepTheirOrderWhenOthersGo) {
  std::string expected;
  for (char name = 'a'; name <= 'z'; ++name) EXPECT_EQ(add(name % 2 ? 'rate' : 'volu', name), 0);
  for (const char gone : std::string("yckmae")) EXPECT_EQ(remove('rate', gone), 0);
  EXPECT_EQ(add('rate', 'k'), 0);
  for (const char name : std::string("gioqsuwk")) expected += name + std::string("rate1 ");
  notify(1, 'rate');
  EXPECT_EQ(takeHeard(), expected);
}

TEST_F(PropertyListeners, RefuseBadArguments) {
  EXPECT_EQ(KMComponentPropertyListenerCollectionAddListener(collection, 'movi', 'rate', nullptr, 0),
            paramErr);
  EXPECT_EQ(KMComponentPropertyListenerCollectionAddListener(nullptr, 'movi', 'rate', listen, 0), paramErr);
  EXPECT_EQ(addDeferred('rate', 'a'), paramErr);  // no slots
  EXPECT_EQ(notify(0, 'rate'), paramErr);
  EXPECT_EQ(notify(1, 'rate', 0, 1), paramErr);
  EXPECT_EQ(notify(1, 'rate', 0, deferNotification), paramErr);
  EXPECT_EQ(KMComponentPropertyListenerCollectionMakeDeferrable(collection, 1), 0);
  EXPECT_EQ(notify(1, 'rate', 5, deferNotification), paramErr);
}

TEST_F(PropertyListeners, AreAskedForByTheFilter) {
  struct Filter {
    static bool admit(const void* listeners, void* context, Word notifier, OSType, OSType,
                      KMComponentPropertyListenerUPP procedure, Word refCon, Word filterData) {
      const auto& own = *static_cast<KMComponentPropertyListenerCollectionContext*>(context);
      EXPECT_EQ(own.info, Word(42));
      EXPECT_EQ(notifier, Word(1));
      EXPECT_EQ(procedure, listen);
      EXPECT_EQ(MRArrayGetCount(static_cast<MRArrayRef>(listeners)), 3);
      return refCon != filterData;
    }
  };
  const KMComponentPropertyListenerCollectionContext context{0, Filter::admit, 42};
  ASSERT_EQ(KMComponentPropertyListenerCollectionCreate(nullptr, &context, collection.out()), 0);
  add('rate', 'a');
  add('rate', 'b');
  notify(1, 'rate', 'a');
  EXPECT_EQ(takeHeard(), "brate1 ");

  // It may take them away, too.
  const KMComponentPropertyListenerCollectionContext taking{
      0,
      [](const void*, void* context, Word, OSType, OSType, KMComponentPropertyListenerUPP, Word refCon,
         Word) {
        const auto& own = *static_cast<KMComponentPropertyListenerCollectionContext*>(context);
        if (refCon != Word('a')) return true;
        const auto changed = *own.info.to<const Collection*>();
        return KMComponentPropertyListenerCollectionRemoveListener(changed, 'movi', 'rate', listen, refCon) ==
               0;
      },
      &collection};
  ASSERT_EQ(KMComponentPropertyListenerCollectionCreate(nullptr, &taking, collection.out()), 0);
  add('rate', 'a');
  add('rate', 'b');
  notify(1, 'rate');
  EXPECT_EQ(takeHeard(), "brate1 ");
}

TEST_F(PropertyListeners, MayChangeTheCollectionWhileTheyAreCalled) {
  for (char name : {'a', 'b', 'c', 'd'}) add('rate', name);
  then = [&](char name) {
    if (name != 'b') return;
    for (char gone : {'a', 'b', 'c'}) remove('rate', gone);
    add('rate', 'e');
    then = nullptr;
  };
  notify(1, 'rate');
  EXPECT_EQ(takeHeard(), "arate1 brate1 drate1 ");
  notify(1, 'rate');
  EXPECT_EQ(takeHeard(), "drate1 erate1 ");

  then = [&](char) { collection.reset(); };
  notify(2, 'rate');
  EXPECT_EQ(takeHeard(), "drate2 erate2 ");
}

TEST_F(PropertyListeners, HearLaterOfDeferredNotifications) {
  ASSERT_EQ(KMComponentPropertyListenerCollectionMakeDeferrable(collection, 2), 0);
  EXPECT_EQ(KMComponentPropertyListenerCollectionMakeDeferrable(collection, 1), 0);
  EXPECT_EQ(KMComponentPropertyListenerCollectionMakeDeferrable(collection, 3), paramErr);
  add('volu', 'a');
  notify(1, 'volu', 0, deferNotification);
  EXPECT_EQ(deliver(), "") << "no slot";

  EXPECT_EQ(addDeferred('volu', 'b'), 0);
  EXPECT_EQ(addDeferred('rate', 'c'), 0);
  EXPECT_EQ(addDeferred('rate', 'd'), 0);
  EXPECT_EQ(addDeferred('bala', 'e'), memFullErr);
  EXPECT_FALSE(KMComponentPropertyListenerCollectionHasListenersForProperty(collection, 'movi', 'bala'));

  notify(1, 'rate', 0, deferNotification);
  notify(2, 'rate', 0, deferNotification);
  notify(3, 'volu', 0, deferNotification);
  EXPECT_EQ(takeHeard(), "");
  EXPECT_EQ(deliver(), "avolu3 bvolu3 crate1 drate1 ");
  EXPECT_EQ(deliver(), "");

  // With its last listener a property loses its slot and what waited there.
  notify(4, 'rate', 0, deferNotification);
  remove('rate', 'c');
  remove('rate', 'd');
  EXPECT_EQ(addDeferred('bala', 'e'), 0);
  EXPECT_EQ(deliver(), "");
  notify(5, 'bala', 0, deferNotification);
  EXPECT_EQ(deliver(), "ebala5 ");

  // What a listener notes is not lost, nor delivered before it returns.
  then = [&](char) {
    notify(6, 'bala', 0, deferNotification);
    then = nullptr;
  };
  notify(5, 'bala', 0, deferNotification);
  EXPECT_EQ(deliver(), "ebala5 ");
  EXPECT_EQ(deliver(), "ebala6 ");
}

TEST_F(PropertyListeners, DescribeThemselvesAndFailWithoutMemory) {
  add('rate', 'a');
  const Owned<MRStringRef> text(MRCopyDescription(collection.get()));
  EXPECT_TRUE(MRStringFind(text, MRLiteral("propClass = 'movi', propID = 'rate', propDispatchProc = 0x"),
                           {0, MRStringGetLength(text)}, 0, nullptr));

  for (int n = 1;; ++n) {
    Collection made;
    const MemoryFailure failure(n);
    const OSErr error =
        KMComponentPropertyListenerCollectionCreateWithDeferred(nullptr, nullptr, 3, made.out());
    const OSErr added =
        error ? error
              : KMComponentPropertyListenerCollectionAddDeferredListener(made, 'movi', 'rate', listen, 0);
    if (!failure.happened()) {
      EXPECT_EQ(added, 0);
      EXPECT_GT(n, 1) << "nothing failed";
      break;
    }
    EXPECT_EQ(added, memFullErr) << n;
  }
}

// Writers change a value and then say so. Whatever the owner has heard last must be the final state, and it
// never hears more often than somebody spoke.
TEST(PropertyListenersThreads, DeferredNotificationsAreNeitherLostNorDoubled) {
  constexpr int properties = 2, writers = 4, rounds = 5000;
  struct Value {
    std::atomic<int> current{0};
    int seen = 0, calls = 0;
  };
  static Value values[properties];
  Collection collection;
  ASSERT_EQ(
      KMComponentPropertyListenerCollectionCreateWithDeferred(nullptr, nullptr, properties, collection.out()),
      0);
  for (OSType property = 0; property < properties; ++property) {
    const auto read = [](Word, OSType, OSType changed, Word) {
      values[changed].seen = values[changed].current.load(std::memory_order_relaxed);
      ++values[changed].calls;
    };
    ASSERT_EQ(KMComponentPropertyListenerCollectionAddDeferredListener(collection, 'movi', property, read, 0),
              0);
  }
  std::atomic<int> running{writers};
  std::vector<std::thread> threads;
  for (int writer = 0; writer < writers; ++writer) {
    threads.emplace_back([&, writer] {
      const OSType property = static_cast<OSType>(writer % properties);
      for (int i = 0; i < rounds; ++i) {
        values[property].current.fetch_add(1, std::memory_order_relaxed);
        KMComponentPropertyListenerCollectionNotifyListeners(collection, &values, 'movi', property, 0,
                                                             deferNotification);
      }
      --running;
    });
  }
  while (running > 0) KMComponentPropertyListenerCollectionDispatchDeferredIfNeeded(collection);
  for (std::thread& thread : threads) thread.join();
  KMComponentPropertyListenerCollectionDispatchDeferredIfNeeded(collection);
  for (int property = 0; property < properties; ++property) {
    EXPECT_EQ(values[property].seen, writers / properties * rounds);
    EXPECT_LE(values[property].calls, writers / properties * rounds);
  }
  const int calls = values[0].calls;
  KMComponentPropertyListenerCollectionDispatchDeferredIfNeeded(collection);
  EXPECT_EQ(values[0].calls, calls);
}
