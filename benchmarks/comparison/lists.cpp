// What a movie has many of: edits, key frames, layers, and things that are stored with it.
#include <algorithm>
#include <vector>

#include "benchmarks/comparison/comparison.h"
#include "benchmarks/comparison/film.h"
#include "host/mirel/owned.h"
#include "kinemo/sample_table.h"

namespace {

// --- Edits

void addSamples(const Film& film, int count, int fromKeyToKey) {
  const OwnedHandle description(plainDescription('gnrc'));
  BeginMediaEdits(film.media);
  // A key frame comes first and then at each multiple of fromKeyToKey: 1 makes all samples key
  // frames, 1,000 makes samples 0, 1000, 2000 and so on. It must not be 0.
  for (int i = 0; i < count; ++i)
    film.add("sample", 10, description, i % fromKeyToKey ? std::uint32_t{sampleIsNotSync} : 0);
  EndMediaEdits(film.media);
}

// None goes on where the last one ended.
void appendEdits(const Film& film, int count) {
  for (int i = 0; i < count; ++i) {
    // Media time goes back and forth between 0 and 50. The first edit takes 0 to 10, the next 50
    // to 60, so neighbours cannot be joined into one; both lie inside the 100 units that ten
    // samples last.
    InsertMediaIntoTrack(film.track, GetTrackDuration(film.track), i % 2 * 50, 10, normalSpeed);
  }
}
double appendEditsCost(int count) {
  // The film is built and disposed of inside the timing, since each round needs an empty track to
  // append to.
  return costOf([=] {
    const Film film('gnrc');
    addSamples(film, 10, 1);
    appendEdits(film, count);
  });
}
struct PlainEdit {
  TimeValue start, duration, mediaTime;
};
std::vector<PlainEdit> plainEdits(int count) {
  std::vector<PlainEdit> edits;
  for (int i = 0; i < count; ++i) edits.push_back({i * 10, 10, i % 2 * 50});
  return edits;
}
double plainAppendCost(int count) {
  return costOf([=] { use(plainEdits(count)); });
}
// A limit of 0 shows the ratio without ever failing the row.
const Comparison appending("edits that are appended", 20000, 0, appendEditsCost, plainAppendCost);

double lookAtEdits(int count) {
  const Film film('gnrc');
  addSamples(film, 10, 1);
  appendEdits(film, count);
  return costOf([&] {
    TimeValue start = 0, mediaTime = 0;
    for (TimeValue time = 0; time < 10 * count; time += 10) {
      GetTrackEditInfo(film.track, GetTrackEditIndex(film.track, time), &start, nullptr, &mediaTime, nullptr,
                       nullptr);
    }
  });
}
double lookAtPlainEdits(int count) {
  const std::vector<PlainEdit> edits = plainEdits(count);
  return costOf([&] {
    for (TimeValue time = 0; time < 10 * count; time += 10) {
      // Finds the first edit that ends after the time: for 20, the edits ending at 10 and 20 are
      // passed and the third is taken. Times stay below 10 * count, so there is one to read.
      use(*std::partition_point(edits.begin(), edits.end(),
                                [=](const PlainEdit& edit) { return edit.start + edit.duration <= time; }));
    }
  });
}
const Comparison looking("edits that are looked at", 20000, 5, lookAtEdits, lookAtPlainEdits);

// --- Samples, whose durations change every four of them

constexpr int samplesOfARun = 4, lookUps = 10000;
// The times of samples that lie far from each other.
template <typename LookUp>
double lookUpSamples(int samples, LookUp lookUp) {
  return costOf([&] {
    std::int64_t time = 0;
    // Steps of 79,190 wrap around at 10 units a sample. Samples last 10 or 11 in turn by runs, so
    // such a time stays inside the table.
    for (int i = 0; i < lookUps; ++i) use(lookUp(time = (time + 7919 * 10) % (std::int64_t{samples} * 10)));
  });
}
double lookUpInTable(int samples) {
  Owned<KMSampleTable> table;
  KMSampleTableCreateMutable(nullptr, 600, nullptr, table.out());
  for (int i = 0; i < samples / samplesOfARun; ++i) {
    KMSampleTableAddEntry(table, i * 400, 400, 10 + i % 2, 0, samplesOfARun, 0, nullptr);
  }
  return lookUpSamples(samples, [&](std::int64_t time) {
    STSampleInfo info;
    KMSampleTableDecodeTimeToSampleNum(table, time, &info);
    return info.sampleNum;
  });
}
double lookUpByHand(int samples) {
  std::vector<std::int64_t> times;
  // Holds the start of each run. Runs last 40 and 44 in turn, so the starts are 0, 40, 84, 124; i
  // goes up inside the step, after its parity has chosen the duration.
  for (std::int64_t i = 0, time = 0; i < samples / samplesOfARun; time += (10 + i++ % 2) * samplesOfARun) {
    times.push_back(time);
  }
  return lookUpSamples(samples, [&](std::int64_t time) {
    // For time 62 the run begins at 40 and has number 1, so the sample is 1 * 4 + 22 / 11 = 6,
    // counted from 0. The first start is 0, so there is a run before the answer of upper_bound.
    const auto run = std::upper_bound(times.begin(), times.end(), time) - 1;
    return (run - times.begin()) * samplesOfARun + (time - *run) / (10 + (run - times.begin()) % 2);
  });
}
const Comparison sampleTimes("samples looked up by time", 1000000, 4, lookUpInTable, lookUpByHand);

// --- Key frames, 100 of them far apart

double findKeyFrames(int samples) {
  const Film film('gnrc');
  // With 100,000 samples this puts a key frame at every 1,000th, or 10,000 units apart. Fewer than
  // 100 samples would make the distance 0, which addSamples cannot take.
  addSamples(film, samples, samples / 100);
  return costOf([&] {
    TimeValue found = 0;
    for (int i = 0; i < 1000; ++i) {
      const TimeValue time = samples / 1000 * i * 10;
      // The negative rate searches backwards, and nextTimeEdgeOK lets a key frame at the time
      // itself count. Times go up by 1,000 units at full size, so ten searches in a row end at the
      // same key frame.
      GetMediaNextInterestingTime(film.media, nextTimeSyncSample | nextTimeEdgeOK, time, -normalSpeed, &found,
                                  nullptr);
    }
  });
}
double findInList(int samples) {
  std::vector<TimeValue> keys;
  for (int i = 0; i < 100; ++i) keys.push_back(samples / 100 * i * 10);
  return costOf([&] {
    for (int i = 0; i < 1000; ++i) {
      // For 12,000 the next key is 20,000, and the one before it, 10,000, is the answer.
      use(*(std::upper_bound(keys.begin(), keys.end(), samples / 1000 * i * 10) - 1));
    }
  });
}
const Comparison keyFrames("1,000 times the last key frame, by samples", 100000, 0, findKeyFrames,
                           findInList);

// --- Layers

double setLayers(int tracks) {
  const Film film('gnrc');
  std::vector<Track> all;
  for (int i = 0; i < tracks; ++i) {
    all.push_back(NewMovieTrack(film.movie, normalSpeed, normalSpeed, 0));
    NewTrackMedia(all.back(), 'gnrc', 600, nullptr, 0);  // without it, it has no place in the order
  }
  int round = 0;
  return costOf([&] {
    // Shifts the layers by one from round to round; otherwise a second round would set what is
    // there already. Track 1 of 500 gets 38, then 39.
    ++round;
    for (int i = 0; i < tracks; ++i) {
      SetTrackLayer(all[static_cast<std::size_t>(i)], static_cast<std::int16_t>((i * 37 + round) % tracks));
    }
  });
}
double sortOnce(int tracks) {
  std::vector<int> layers(static_cast<std::size_t>(tracks));
  return costOf([&] {
    // Filled anew in each round, as the sort leaves them in order.
    for (int i = 0; i < tracks; ++i) layers[static_cast<std::size_t>(i)] = i * 37 % tracks;
    std::stable_sort(layers.begin(), layers.end());
    use(layers);
  });
}
const Comparison layers("a layer for each track", 500, 0, setLayers, sortOnce);

// --- Stored lists that are read through

double readPlain(int count) {
  const std::vector<int> values(static_cast<std::size_t>(count), 1);
  return costOf([&] {
    for (const int& value : values) use(value);
  });
}

double readAtoms(int count) {
  KMAtomContainer container = nullptr;
  KMNewAtomContainer(&container);
  for (int i = 0; i < count; ++i) KMInsertChild(container, 0, 'test', i + 1, 0, sizeof i, &i, nullptr);
  const double cost = costOf([&] {
    for (KMAtom atom = 0; KMNextChildAnyType(container, 0, atom, &atom) == noErr && atom;) {
      void* data = nullptr;
      KMGetAtomDataPtr(container, atom, nullptr, &data);
    }
  });
  KMDisposeAtomContainer(container);
  return cost;
}
const Comparison atoms("reading atoms", 10000, 0, readAtoms, readPlain);

double readElements(int count) {
  KMList list = nullptr;
  KMListElementRef root = nullptr, element = nullptr;
  KMListNew(&list, "list", 0, &root);
  KMListElementRefNew(list, &element, 0);
  for (int i = 0; i < count; ++i) KMListInsertNewElement(root, "item", 0, element);
  const double cost = costOf([&] {
    // Indexes start at 1 and are passed in 16 bits, so the count must not go over 32,767.
    for (int i = 1; i <= count; ++i) KMListFindElementByIndex(root, static_cast<std::int16_t>(i), element);
  });
  KMListElementRefDispose(element);
  KMListElementRefDispose(root);
  KMListDispose(list);
  return cost;
}
const Comparison elements("reading the elements of a list", 10000, 0, readElements, readPlain);

double readUserData(int count) {
  UserData data = nullptr;
  NewUserData(&data);
  for (int i = 0; i < count; ++i) SetUserDataItem(data, &i, sizeof i, 'test', i + 1);
  const double cost = costOf([&] {
    int value = 0;
    for (int i = 1; i <= count; ++i) GetUserDataItem(data, &value, sizeof value, 'test', i);
  });
  DisposeUserData(data);
  return cost;
}
const Comparison userData("reading user data", 10000, 0, readUserData, readPlain);

double readMetadata(int count) {
  const Film film('gnrc');
  KMMetaDataContext metadata = nullptr;
  KMCopyMovieMetaData(film.movie, &metadata);
  for (int i = 0; i < count; ++i) {
    KMMetaDataAddItem(metadata, 'mdta', 'mdta', "test.key", 8, &i, sizeof i, 0, nullptr);
  }
  const double cost = costOf([&] {
    KMMetaDataItem item{};
    // The cleared item starts the walk, and each answer is the place to go on from; the first
    // result other than noErr ends it.
    while (KMMetaDataGetNextItem(metadata, 'mdta', item, 'mdta', nullptr, 0, &item) == noErr) {
      std::uint32_t size = 0;
      int value = 0;
      KMMetaDataGetItemValue(metadata, item, &value, sizeof value, &size);
    }
  });
  KMMetaDataRelease(metadata);
  return cost;
}
const Comparison metadata("reading metadata", 10000, 0, readMetadata, readPlain);

double addListeners(int count) {
  const Film film('gnrc');
  const auto listener = [](Word, OSType, OSType, Word) {};
  return costOf([&] {
    // The number i goes along as the last argument so that the listeners differ, though the
    // procedure is the same. They are removed in the order in which they came.
    for (int i = 0; i < count; ++i) KMAddMoviePropertyListener(film.movie, 'moov', 'ply?', listener, i);
    for (int i = 0; i < count; ++i) KMRemoveMoviePropertyListener(film.movie, 'moov', 'ply?', listener, i);
  });
}
const Comparison listeners("listeners that come and go", 10000, 0, addListeners, readPlain);

}  // namespace
