// The shapes that generic code over the tree tells apart. Everything else is a leaf.
#pragma once

#include <optional>
#include <type_traits>
#include <utility>
#include <vector>

#include "query/ast/node.h"

namespace quorvane::sql {

template <class T, template <class...> class Template>
inline constexpr bool kIsInstance = false;

template <template <class...> class Template, class... Arguments>
inline constexpr bool kIsInstance<Template<Arguments...>, Template> = true;

template <class T>
concept RecordShape = requires {
  T::kFieldNames;
};

/// A record that is written as its only field.
template <class T>
concept WrapperShape = requires {
  T::kWraps;
};

template <class T>
concept UnionShape = requires {
  typename T::Variant;
};

template <class T>
concept PointerShape = requires {
  typename T::element_type;
};

template <class T>
concept OptionalShape = kIsInstance<T, std::optional>;

template <class T>
concept ListShape = kIsInstance<T, std::vector>;

template <class T>
concept PairShape = kIsInstance<T, std::pair>;

/// Calls the function for each direct child of a record, union, optional, list or pair.
template <class T>
void for_each_child(T& parent, auto&& function) {
  using Plain = std::remove_const_t<T>;
  if constexpr (RecordShape<Plain>) {
    parent.with_fields([&](auto&... fields) { (function(fields), ...); });
  } else if constexpr (UnionShape<Plain>) {
    std::visit(function, parent.kind);
  } else if constexpr (OptionalShape<Plain>) {
    if (parent) function(*parent);
  } else if constexpr (ListShape<Plain>) {
    for (auto& element : parent) function(element);
  } else if constexpr (PairShape<Plain>) {
    function(parent.first);
    function(parent.second);
  }
}

}  // namespace quorvane::sql
