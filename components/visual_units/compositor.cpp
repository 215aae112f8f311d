// The compositor ('vcom'): puts the images of a movie's tracks together, as the movie would draw them.
#include <algorithm>
#include <utility>

#include "kinds.h"
#include "kinemo/calls/visual_context.h"
#include "layout.h"
#include "properties.h"

namespace {

// Keeps two layouts: edits go to next_, and publish() makes a sorted copy of it, now_, that is not
// changed afterwards. Property calls run through edit(), which publishes at once unless a
// configuration is open; then commitConfiguration() does it. hasNewImage() and makeImage() take a
// reference to now_ and ask the inputs without holding the mutex, so an edit meanwhile can't
// disturb them. What the last image was made from stays in made_, to tell whether another is due.
class Compositor : public Unit {
 public:
  using Unit::Unit;

  // In between, images are made as before.
  void beginConfiguration() {
    const Lock lock(mutex_);
    isConfiguring_ = true;
    // Ports count from 1 again in a new configuration, in the order in which 'vtid' reaches them.
    order_ = 0;
  }
  void commitConfiguration() {
    {
      const Lock lock(mutex_);
      isConfiguring_ = false;
    }
    publish();
  }

  OSErr setProperty(OSType propertyClass, OSType property, std::uint32_t size, const void* value) override {
    if (isHint(propertyClass, property)) return size == 1 ? noErr : OSErr{bufferTooSmall};
    return edit([&] {
      mutex_.isHeld();
      return next_.set(propertyClass, property, size, value);
    });
  }

  OSErr setPortProperty(KMVisualContext port, OSType propertyClass, OSType property, std::uint32_t size,
                        const void* value) override {
    if (propertyClass != 'vcom') return noSuchProperty;
    return edit([&]() -> OSErr {
      mutex_.isHeld();
      const auto found = std::find_if(next_.ports.begin(), next_.ports.end(),
                                      [&](const PortLayout& each) { return each.input == port; });
      const bool isNew = found == next_.ports.end();
      // Works on a copy, so that a value that set() refuses leaves the port as it was, and adds no
      // new one.
      PortLayout changed = isNew ? PortLayout{} : *found;
      changed.input = Owned<KMVisualContext>::retained(port);
      if (property == 'vtid') changed.order = ++order_;
      if (const OSErr error = changed.set(property, size, value)) return error;
      if (isNew) {
        next_.ports.push_back(changed);
      } else {
        *found = changed;
      }
      return noErr;
    });
  }

  void releaseInput(KMVisualContext input) override {
    edit([&] {
      mutex_.isHeld();
      std::erase_if(next_.ports, [&](const PortLayout& each) { return each.input == input; });
      return OSErr{noErr};
    });
    Unit::releaseInput(input);
  }

  bool hasNewImage(const VITimeStamp* time) override {
    const std::shared_ptr<const Layout> layout = current();
    if (!layout) return false;
    {
      const Lock lock(mutex_);
      // A published layout is a new object, so comparing pointers is enough. The active flags
      // differ when a track starts or ends, which calls for an image though no input has a new
      // one.
      if (layout != made_.layout || layout->activeAt(time->hostTime) != made_.active) return true;
    }
    return std::any_of(layout->ports.begin(), layout->ports.end(), [&](const PortLayout& each) {
      return each.isActiveAt(time->hostTime) && KMVisualContextIsNewImageAvailable(each.input, time);
    });
  }

  OSErr makeImage(const VITimeStamp* time, Image* image) override {
    Made made;
    made.layout = current();
    if (!made.layout) return noErr;
    made.active = made.layout->activeAt(time->hostTime);
    for (const PortLayout& port : made.layout->ports) {
      Image own;
      if (port.isActiveAt(time->hostTime)) {
        // The result is passed over: an input that fails leaves an empty image, and the others are
        // still asked.
        KMVisualContextCopyImageForTime(port.input, nullptr, time, own.out());
      }
      // One entry for each port, even an inactive one, so that images and ports share their
      // indices.
      made.images.push_back(KMIsNullPixelBuffer(own) ? Image() : own);
    }
    {
      const Lock lock(mutex_);
      if (made.layout == made_.layout && made.active == made_.active && made.images == made_.images) {
        *image = made_.image;
        return noErr;
      }
    }
    if (const OSErr error = compose(*made.layout, made.images, &makers_, &made.image)) return error;
    *image = made.image;
    const Lock lock(mutex_);
    // The swap leaves the earlier images in `made`, which outlives the lock, so they are let go
    // after the mutex is free.
    std::swap(made, made_);
    return noErr;
  }

 private:
  struct Made {
    std::shared_ptr<const Layout> layout;
    std::vector<bool> active;
    std::vector<Image> images;
    Image image;
  };

  std::shared_ptr<const Layout> current() const {
    const Lock lock(mutex_);
    return now_;
  }

  template <typename Edit>
  OSErr edit(Edit change) {
    bool isConfiguring = false;
    {
      const Lock lock(mutex_);
      if (const OSErr error = change()) return error;
      isConfiguring = isConfiguring_;
    }
    if (!isConfiguring) publish();
    return noErr;
  }

  // Only a layout that differs makes new images. Whoever arranges a movie tells of them, when that is done.
  void publish() {
    const Lock lock(mutex_);
    if (now_ && *now_ == next_) return;
    auto sorted = std::make_shared<Layout>(next_);
    sorted->sort();
    // next_ is sorted as well, or the comparison above could find a difference in order alone and
    // publish the same layout again.
    next_ = *sorted;
    now_ = std::move(sorted);
  }

  void wasConnected() override {
    const Lock lock(mutex_);
    // Lets hasNewImage() answer true once there is a layout, and keeps makeImage() from handing
    // out the earlier image.
    made_.layout = nullptr;
  }

  Layout next_ GUARDED_BY(mutex_);
  std::shared_ptr<const Layout> now_ GUARDED_BY(mutex_);
  bool isConfiguring_ GUARDED_BY(mutex_) = false;
  std::int32_t order_ GUARDED_BY(mutex_) = 0;
  Made made_ GUARDED_BY(mutex_);
  ImageMakers makers_;
};

OSErr begin(Compositor* compositor) {
  compositor->beginConfiguration();
  return noErr;
}
OSErr commit(Compositor* compositor) {
  compositor->commitConfiguration();
  return noErr;
}

constexpr ComponentOperation compositorCalls[] = {
    {VisualCompositorVUBeginConfigurationSelector, receiveCall<begin>},
    {VisualCompositorVUCommitConfigurationSelector, receiveCall<commit>},
};

}  // namespace

constinit const UnitKind compositors{'vcom', "Visual Compositor", makeUnit<Compositor>, compositorCalls};
