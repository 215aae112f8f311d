/*
 * Registers object types at run time and follows their instances from creation to finalizing, on
 * one thread and on several. The first tests use a type with its own procedures, one with none,
 * and constants. A recording allocator then shows which blocks objects take and return. The last
 * two tests let threads race, once over the final release of an object and once over the
 * registration of a type.
 */
#include "host/mirel/object.h"

#include <gtest/gtest.h>

#include <atomic>
#include <mutex>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "host/mirel/allocator.h"
#include "host/mirel/data.h"
#include "host/mirel/number.h"
#include "host/mirel/runtime.h"
#include "tests/host/mirel/support.h"

namespace {

// Begins with MRObject, so a pointer to a Session also serves as a plain object reference. The
// fields after it belong to the type.
struct Session : MRObject {
  int number;
  double clearedAtFirst[3];
};

std::atomic<int> finalized;
// Not atomic: the first test writes and reads it on the second thread, and the main thread writes
// it again after joining that one.
std::thread::id finalizer;

const MRRuntimeClass sessionClass{
    .name = "Session",
    .init = [](void* object) { static_cast<Session*>(object)->number += 7; },
    .finalize =
        [](void* object) {
          // A hold that is taken and given back here must not end the object a second time.
          MRRelease(MRRetain(MRTypeRef(object)));
          finalizer = std::this_thread::get_id();
          ++finalized;
        },
    .equal =
        [](MRTypeRef a, MRTypeRef b) {
          return static_cast<const Session*>(a)->number == static_cast<const Session*>(b)->number;
        },
    .hash =
        [](MRTypeRef object) { return static_cast<MRHashCode>(static_cast<const Session*>(object)->number); },
    .copyFormattingDescription = [](MRTypeRef, MRDictionaryRef) { return MRLiteral("[Session]"); },
};

TEST(Objects, ARegisteredTypeIsClearedInitialisedComparedDescribedAndFinalizedOnce) {
  const MRTypeID type = MRRuntimeRegisterClass(&sessionClass);
  auto* a = createInstance<Session>(nullptr, type);
  auto* b = createInstance<Session>(nullptr, type);
  EXPECT_EQ(a->number, 7);
  EXPECT_EQ(a->clearedAtFirst[2], 0.0);
  EXPECT_EQ(MRGetTypeID(a), type);
  EXPECT_EQ(MRGetAllocator(a), MRAllocatorGetDefault());
  EXPECT_TRUE(MREqual(a, b));
  EXPECT_EQ(MRHash(a), MRHash(b));
  b->number = 8;
  EXPECT_FALSE(MREqual(a, b));
  // The types differ, so this must be settled without Session's own procedure, which would read a
  // number that a Boolean does not have.
  EXPECT_FALSE(MREqual(a, kMRBooleanTrue));
  EXPECT_EQ(textOf(MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("%@"), a)), "[Session]");
  // The plain description does not use the formatting procedure, which gave "[Session]" above.
  // Only the 11 characters before the address are the same in each run.
  EXPECT_EQ(textOf(MRCopyDescription(a)).substr(0, 11), "<Session 0x");

  MRRetain(a);
  EXPECT_EQ(MRGetRetainCount(a), 2);
  std::thread other([&] {
    // Takes the count from 2 to 1, so nothing is finalized yet. The next release is the last, and
    // the finalizer runs on the thread that makes it.
    MRRelease(a);
    EXPECT_EQ(finalized, 0);
    MRRelease(a);
    EXPECT_EQ(finalizer, std::this_thread::get_id());
  });
  other.join();
  EXPECT_EQ(finalized, 1);
  MRRelease(b);
  EXPECT_EQ(finalized, 2);
}

TEST(Objects, ATypeWithoutProceduresGoesByAddress) {
  const MRRuntimeClass plain{.name = "Plain"};
  const MRTypeID type = MRRuntimeRegisterClass(&plain);
  const Owned<void*> a(MRRuntimeCreateInstance(nullptr, type, 0)),
      b(MRRuntimeCreateInstance(nullptr, type, 0));
  EXPECT_FALSE(MREqual(a, b));
  EXPECT_TRUE(MREqual(a, a));
  // Without a hash procedure the address serves as the hash, in keeping with equality by address.
  EXPECT_EQ(MRHash(a), reinterpret_cast<MRHashCode>(a.get()));
  EXPECT_EQ(MRRuntimeCreateInstance(nullptr, 4000, 0), nullptr);  // no such type
}

TEST(Objects, ConstantsOutliveEveryRelease) {
  for (MRTypeRef object :
       {MRTypeRef(MRLiteral("constant")), MRTypeRef(kMRBooleanTrue), MRTypeRef(kMRAllocatorNull)}) {
    // Three releases with no matching retain would end an ordinary object; here the count stays at
    // INT32_MAX.
    for (int i = 0; i < 3; ++i) MRRelease(object);
    EXPECT_TRUE(MRTryRetain(object));
    EXPECT_EQ(MRGetRetainCount(object), INT32_MAX);
  }
}

// An allocator that hands everything on to another one and notes it, as clients write them.
struct Recorder {
  MRAllocatorContext base;
  std::string* events;
  std::vector<void*> blocks;
};

// The allocator keeps plain pointers to the recorder and, through it, to the events, so both must
// live until its release procedure has run.
MRAllocatorRef createRecorder(Recorder& recorder, std::string& events) {
  MRAllocatorGetContext(nullptr, &recorder.base);
  recorder.events = &events;
  MRAllocatorContext context{};
  context.info = &recorder;
  context.release = [](void* info) { *static_cast<Recorder*>(info)->events += "release "; };
  context.allocate = [](Size size, std::uint32_t hint, void* info) {
    Recorder& r = *static_cast<Recorder*>(info);
    *r.events += "allocate ";
    r.blocks.push_back(r.base.allocate(size, hint, r.base.info));
    return r.blocks.back();
  };
  context.deallocate = [](void* block, void* info) {
    Recorder& r = *static_cast<Recorder*>(info);
    *r.events += "deallocate ";
    // Exactly one entry must match: a block that did not come from here, or that is given back
    // twice, would erase none.
    EXPECT_EQ(std::erase(r.blocks, block), 1u);
    r.base.deallocate(block, r.base.info);
  };
  // Sets the low six bits, so a request for 20 bytes is answered with 63 and one for 64 with 127.
  context.preferredSize = [](Size size, std::uint32_t, void*) { return size | 63; };
  return MRAllocatorCreate(nullptr, &context);
}

TEST(Objects, AClientsAllocatorSeesEachBlockOnceAndEndsAfterTheLast) {
  std::string events;
  Recorder recorder;
  MRAllocatorRef allocator = createRecorder(recorder, events);
  const MRDataRef data = MRDataCreate(allocator, "twenty bytes of data", 20);
  MRRelease(allocator);  // the data holds on to it
  EXPECT_EQ(events, "allocate ");
  // The object sits at the very start of its block, and the single "allocate" above covers its
  // bytes too.
  EXPECT_EQ(recorder.blocks.at(0), data);
  EXPECT_EQ(MRGetAllocator(data), allocator);
  MRRelease(data);
  EXPECT_EQ(events, "allocate deallocate release ");

  // A mutable string grows in the same allocator, without a procedure for growing.
  allocator = createRecorder(recorder, events);
  const MRMutableStringRef string = MRStringCreateMutable(allocator, 0);
  for (int i = 0; i < 100; ++i) MRStringAppend(string, MRLiteral("abc"));
  // A hundred times three characters make 300, so this reads the last six.
  EXPECT_EQ(text(string).substr(294), "abcabc");
  MRRelease(allocator);
  // The string still holds the allocator after the release above, so its blocks can go back the
  // way they came.
  MRRelease(string);
  EXPECT_TRUE(recorder.blocks.empty());
}

// A list of live objects that their finalizer takes them off, read by others all the while.
std::mutex listLock;
std::set<Session*> list;

TEST(ObjectThreads, ATryToRetainLosesAgainstTheLastRelease) {
  const MRRuntimeClass listed{.name = "Listed", .finalize = [](void* object) {
                                std::lock_guard lock(listLock);
                                static_cast<Session*>(object)->number = -1;
                                list.erase(static_cast<Session*>(object));
                              }};
  const MRTypeID type = MRRuntimeRegisterClass(&listed);
  std::atomic<bool> done = false;
  std::vector<std::thread> readers;
  for (int i = 0; i < 3; ++i) {
    readers.emplace_back([&] {
      while (!done) {
        // An object whose count has reached zero stays in the list until its finalizer gets the
        // lock. A reader can meet it there, and MRTryRetain must then fail and leave this null.
        Session* found = nullptr;
        {
          std::lock_guard lock(listLock);
          if (!list.empty() && MRTryRetain(*list.begin())) found = *list.begin();
        }
        if (!found) continue;
        // This type has no init procedure, so a live object still has its cleared 0; the finalizer
        // would have made it -1.
        EXPECT_EQ(found->number, 0);
        // Comes after the lock is given up, because this may be the last release, and the
        // finalizer takes the same lock.
        MRRelease(found);
      }
    });
  }
  for (int i = 0; i < 2000; ++i) {
    auto* session = createInstance<Session>(nullptr, type);
    {
      std::lock_guard lock(listLock);
      list.insert(session);
    }
    MRRelease(session);
  }
  done = true;
  // A reader may hold the last reference to an object, so the list is sure to be empty only after
  // all of them have ended.
  for (std::thread& reader : readers) reader.join();
  EXPECT_TRUE(list.empty());
}

TEST(ObjectThreads, ATypeThatAllRegisterAtOnceGetsOneNumber) {
  std::set<MRTypeID> numbers;
  std::mutex lock;
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      // Each thread passes a record of its own, and the lock is taken after registering, so the
      // registrations can truly overlap.
      const MRRuntimeClass shared{.name = "Shared"};
      const MRTypeID number = MRRuntimeRegisterClass(&shared);
      std::lock_guard held(lock);
      numbers.insert(number);
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(numbers.size(), 1u);
}

}  // namespace
