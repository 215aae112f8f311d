// Lists for tests, and their XML to compare them by.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "foundation/atoms.h"
#include "foundation/list.h"
#include "host/memory.h"

// Takes the length from the handle, so zero bytes inside the block stay in the string. A closing
// zero stays as well: the path "deep" comes back as five characters.
inline std::string textOf(Handle handle) {
  return {*handle, static_cast<std::size_t>(QRMemGetHandleSize(handle))};
}

class ElementLists : public testing::Test {
 protected:
  ElementLists() { renew(0); }

  void renew(std::uint32_t flags) {
    EXPECT_EQ(KMListNew_priv(list.out(), "test", flags, nullptr), 0);
    root = {list, 0};
  }

  // A null text leaves the element without data, while "" gives it one byte, the closing zero.
  KMListElement add(KMListElement parent, const char* name, const char* text = nullptr) {
    KMListElement made{};
    EXPECT_EQ(KMListInsertNewElement_priv(&parent, name, 0, &made), 0);
    if (text) set(made, text);
    return made;
  }
  void set(KMListElement element, const std::string& text) {
    // The closing zero is part of the value, so "text" is stored as 5 bytes.
    const auto size = static_cast<std::int32_t>(text.size() + 1);
    EXPECT_EQ(KMListSetElementDataAs_priv(&element, 'str ', size, text.c_str()), 0);
  }
  KMListElement at(const char* path) {
    KMListElement found = root;
    EXPECT_EQ(KMListFindChildElementByPathName_priv(&root, path, &found), 0) << path;
    return found;
  }

  // Without children the range runs from 1 to 0. That has to fail with -2104, and the result is an
  // empty string.
  static std::string xml(KMListElement parent) {
    OwnedHandle text(QRMemNewHandle(0));
    const std::int16_t count = KMListCountChildElements_priv(&parent);
    EXPECT_EQ(KMListWriteToXML_priv(&parent, 1, count, text), count > 0 ? 0 : -2104);
    return textOf(text);
  }
  std::string xml() { return xml(root); }

  OwnedContainer list;
  KMListElement root{};
};
