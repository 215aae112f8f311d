// Writes a tree of atoms in one go, without moving anything.
#pragma once

#include <cstring>
#include <string>
#include <vector>

#include "foundation/atom_view.h"

class AtomWriter {
 public:
  // What is written until the matching end() lies in this atom.
  void begin(KMAtomType type, KMAtomID id) {
    count();
    open_.push_back({bytes_.size(), 0});
    append(AtomHeader{0, type, id, 0, 0, 0});
  }
  void end() {
    const Open atom = open_.back();
    open_.pop_back();
    auto* header = reinterpret_cast<AtomHeader*>(bytes_.data() + atom.offset);
    header->size = static_cast<std::uint32_t>(bytes_.size() - atom.offset);
    header->childCount = static_cast<std::int16_t>(atom.childCount);
  }
  void leaf(KMAtomType type, KMAtomID id, const void* data, std::size_t size) {
    count();
    append(AtomHeader{static_cast<std::uint32_t>(atomHeaderSize + size), type, id, 0, 0, 0});
    bytes_.append(static_cast<const char*>(data), size);
  }
  // An atom from elsewhere, with all that it holds.
  void copy(const AtomView& from, KMAtom atom, KMAtomID id) {
    count();
    const std::size_t offset = bytes_.size();
    bytes_.append(reinterpret_cast<const char*>(&from.at(atom)), from.at(atom).size);
    reinterpret_cast<AtomHeader*>(bytes_.data() + offset)->id = id;
  }

  // The atoms that lie in no other one.
  const std::string& bytes() const { return bytes_; }
  std::int32_t childCount() const { return outermost_.childCount; }
  // False once an atom has got more children than can be counted.
  bool isSound() const { return isSound_; }

 private:
  struct Open {
    std::size_t offset;
    std::int32_t childCount;
  };
  void count() {
    Open& parent = open_.empty() ? outermost_ : open_.back();
    if (++parent.childCount > INT16_MAX) isSound_ = false;
  }
  void append(const AtomHeader& header) {
    bytes_.append(reinterpret_cast<const char*>(&header), sizeof header);
  }

  std::string bytes_;
  std::vector<Open> open_;
  Open outermost_{0, 0};
  bool isSound_ = true;
};
