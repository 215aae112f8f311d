// One of the library's preferences that is an atom with values in it, all with ID 1.
#pragma once

#include <optional>

#include "foundation/atoms.h"
#include "foundation/preferences.h"
#include "host/drop_error.h"

class PreferenceAtoms {
 public:
  // Who wants to store a change keeps other programs from theirs until then.
  explicit PreferenceAtoms(KMAtomType type, Preferences::Use use = Preferences::toRead) : type_(type) {
    if (use == Preferences::toChange) held_.emplace(use);
    error_ = GetKinemoPreference_priv(type, container_.out());
    if (error_ == noErr) parent_ = KMFindChildByID_priv(container_, rootAtom, type, 1, nullptr);
  }
  [[nodiscard]] OSErr error() const { return error_; }
  bool exists() const { return parent_ != 0; }
  KMAtomContainer container() const { return container_; }
  KMAtom atom() const { return parent_; }

  // False, and the value as it was, when there is none of that size.
  template <typename Value>
  bool get(KMAtomType name, Value* value) const {
    const KMAtom atom = parent_ ? KMFindChildByID_priv(container_, parent_, name, 1, nullptr) : 0;
    return atom && KMCopyAtomDataToPtr_priv(container_, atom, false, sizeof *value, value, nullptr) == noErr;
  }

  template <typename Value>
  [[nodiscard]] OSErr set(KMAtomType name, const Value& value) {
    return set(name, &value, sizeof value);
  }
  // Replaces the value, or makes it.
  [[nodiscard]] OSErr set(KMAtomType name, const void* data, std::int32_t size, KMAtom* made = nullptr) {
    OSErr error = makeAtom();
    if (error == noErr) remove(name);
    if (error == noErr) error = KMInsertChild_priv(container_, parent_, name, 1, 0, size, data, made);
    return error;
  }
  // The atom itself, when there is none.
  [[nodiscard]] OSErr makeAtom() {
    if (error_ != noErr || parent_) return error_;
    return KMInsertChild_priv(container_, rootAtom, type_, 1, 0, 0, nullptr, &parent_);
  }
  void remove(KMAtomType name) {
    const KMAtom old = parent_ ? KMFindChildByID_priv(container_, parent_, name, 1, nullptr) : 0;
    if (old) dropError("it was just found", KMRemoveAtom_priv(container_, old));
  }

  [[nodiscard]] OSErr store() {
    const OSErr error = SetKinemoPreference_priv(type_, container_);
    held_.reset();
    return error;
  }

 private:
  std::optional<Preferences> held_;
  KMAtomType type_;
  OwnedContainer container_;
  OSErr error_;
  KMAtom parent_ = 0;
};
