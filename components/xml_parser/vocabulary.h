// The names that a client has declared, with its own numbers for them.
#pragma once

#include <deque>
#include <string>
#include <string_view>

#include "kinemo/xml_document.h"

struct DeclaredAttribute {
  std::string name;
  std::int32_t id;
  std::int32_t valueKind = xmlTextValue;
};

struct DeclaredElement {
  std::string name;
  std::int32_t id;
  // A deque, so that adding attributes leaves references to earlier ones valid.
  std::deque<DeclaredAttribute> attributes;
};

using Vocabulary = std::deque<DeclaredElement>;

// Searches in the order of declaration, so the first of several equal names counts. NULL means
// undeclared.
template <typename Declared>
const typename Declared::value_type* findDeclared(const Declared& all, std::string_view name) {
  for (const auto& one : all) {
    if (one.name == name) return &one;
  }
  return nullptr;
}
// The same by number, but what it finds can be changed.
template <typename Declared>
typename Declared::value_type* findDeclared(Declared& all, std::int32_t id) {
  for (auto& one : all) {
    if (one.id == id) return &one;
  }
  return nullptr;
}
