// The bytes of an atom container, and how to walk through them. Containers come from files and plug-ins:
// nothing here believes a size that leads out of the atom around it.
#pragma once

#include <cstring>
#include <vector>

#include "host/memory.h"
#include "kinemo/atoms.h"
#include "kinemo/error_numbers.h"

struct ContainerHeader {
  Big<std::uint32_t> reserved[2];
  Big<std::uint16_t> dataFlags;
  Big<std::uint16_t> lockCount;
};
static_assert(sizeof(ContainerHeader) == 12);

struct AtomHeader {
  Big<std::uint32_t> size;  // with this header and all that the atom holds
  Big<KMAtomType> type;
  Big<KMAtomID> id;
  Big<std::int16_t> reserved, childCount;
  Big<std::uint32_t> alias;
  bool operator==(const AtomHeader& other) const { return std::memcmp(this, &other, sizeof other) == 0; }
};
static_assert(sizeof(AtomHeader) == 20);

constexpr KMAtom rootOffset = sizeof(ContainerHeader);
constexpr Size atomHeaderSize = sizeof(AtomHeader);
constexpr AtomHeader emptyRoot{atomHeaderSize, 'sean', 1, 0, 0, 0};

// Good until the container changes. 0 and rootOffset both name the root.
class AtomView {
 public:
  explicit AtomView(KMAtomContainer container)
      : bytes_(container && *container ? *container : nothing),
        size_(container ? QRMemGetHandleSize(container) : 0) {}

  Size size() const { return size_; }
  ContainerHeader& header() const { return *reinterpret_cast<ContainerHeader*>(bytes_); }

  // Whether an atom that lies inside the handle may begin there.
  bool holds(KMAtom atom) const {
    const Size offset = atom ? atom : rootOffset;
    return offset >= rootOffset && offset + atomHeaderSize <= size_ && at(atom).size >= atomHeaderSize &&
           at(atom).size <= static_cast<std::size_t>(size_ - offset);
  }
  AtomHeader& at(KMAtom atom) const {
    return *reinterpret_cast<AtomHeader*>(bytes_ + (atom ? atom : rootOffset));
  }
  char* contents(KMAtom atom) const { return reinterpret_cast<char*>(&at(atom) + 1); }
  Size contentsSize(KMAtom atom) const { return static_cast<Size>(at(atom).size) - atomHeaderSize; }
  KMAtom end(KMAtom atom) const { return (atom ? atom : rootOffset) + static_cast<KMAtom>(+at(atom).size); }

 private:
  static inline char nothing[rootOffset + atomHeaderSize] = {};  // of a container that is missing

  char* bytes_;
  Size size_;
};

// The children of an atom for a range-based loop, which ends where a size leads out of the parent. Nothing
// may change meanwhile.
class AtomChildren {
 public:
  struct End {};
  class Iterator {
   public:
    Iterator() = default;
    Iterator(const AtomView& view, KMAtom first, KMAtom end, std::int32_t count)
        : view_(&view), next_(first), end_(end), left_(count) {
      ++*this;
    }
    KMAtom operator*() const { return child_; }
    Iterator& operator++() {
      child_ = next_;
      const KMAtom room = end_ - child_;
      if (--left_ >= 0 && room >= static_cast<KMAtom>(atomHeaderSize)) {
        const std::uint32_t size = view_->at(child_).size;
        if (size >= atomHeaderSize && size <= static_cast<std::uint32_t>(room)) {
          next_ = child_ + static_cast<KMAtom>(size);
          return *this;
        }
      }
      child_ = 0;
      return *this;
    }
    bool operator!=(End) const { return child_ != 0; }

   private:
    const AtomView* view_ = nullptr;
    KMAtom child_ = 0, next_ = 0, end_ = 0;
    std::int32_t left_ = 0;
  };
  AtomChildren(const AtomView& view, KMAtom parent) : view_(view), parent_(parent) {}
  // From a child on that has so many others before it.
  AtomChildren(const AtomView& view, KMAtom parent, KMAtom first, std::int32_t before)
      : view_(view), parent_(parent), first_(first), before_(before) {}
  Iterator begin() const {
    if (!view_.holds(parent_)) return {};
    const KMAtom first = (parent_ ? parent_ : rootOffset) + static_cast<KMAtom>(atomHeaderSize);
    return {view_, first_ ? first_ : first, view_.end(parent_), view_.at(parent_).childCount - before_};
  }
  End end() const { return {}; }

 private:
  const AtomView& view_;
  KMAtom parent_, first_ = 0;
  std::int32_t before_ = 0;
};

// The atoms around one, from the root down to its parent. False when the offset is not an atom's.
bool findEnclosingAtoms(const AtomView& view, KMAtom atom, std::vector<KMAtom>* enclosing);
