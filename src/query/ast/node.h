// The building blocks of the abstract syntax tree.
//
// A tree never changes once it is built, so its nodes are shared freely, also between threads. Each
// node is a plain struct that lists its fields once; comparing, walking, JSON and debug text are
// generic code over those lists. The names in the lists and the order of the kinds of a union are
// stored in files and shown to users.
#pragma once

#include <memory>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>

namespace quorvane::sql {

/// Holds a part of the tree. It is never null.
template <class T>
using Node = std::shared_ptr<const T>;

/// Allocates a node. It is never inlined, which keeps the stack frames of the recursive parser small.
template <class T>
[[gnu::noinline]] Node<T> make_node(auto&& content) {
  return std::make_shared<const T>(std::forward<decltype(content)>(content));
}

/// A tagged union: a value of exactly one of the kinds.
template <class... Kinds>
struct OneOf {
  using Variant = std::variant<Kinds...>;
  template <class Kind>
  static constexpr bool kHolds = (std::is_same_v<Kind, Kinds> || ...);

  Variant kind;

  template <class Kind>
  bool is() const {
    return std::holds_alternative<Kind>(kind);
  }

  /// Returns the value if it is of this kind, else null.
  template <class Kind>
  const Kind* as() const {
    return std::get_if<Kind>(&kind);
  }

  decltype(auto) visit(auto&& visitor) const { return std::visit(visitor, kind); }
};

/// Joins lambdas into one visitor.
template <class... Lambdas>
struct Overloaded : Lambdas... {
  using Lambdas::operator()...;
};

}  // namespace quorvane::sql

/// Lists the fields of a node, under the name that the node has in JSON and debug text.
#define SQL_FIELDS(name, ...)                                                         \
  static constexpr std::string_view kName = #name;                                    \
  static constexpr std::string_view kFieldNames = #__VA_ARGS__;                       \
  decltype(auto) with_fields(auto&& receiver) const { return receiver(__VA_ARGS__); } \
  decltype(auto) with_fields(auto&& receiver) { return receiver(__VA_ARGS__); }

/// Lists the only field of a node that is written without the field's name: Column("a").
#define SQL_WRAPS(name, field)         \
  static constexpr bool kWraps = true; \
  SQL_FIELDS(name, field)

/// Declares the special members of a large union out of line, because they take seconds to compile in every file.
#define SQL_LARGE_UNION(Union)                                                                             \
  Union();                                                                                                 \
  template <class Kind>                                                                                    \
  requires(kHolds<Kind>) Union(Kind value) : OneOf{Variant(std::in_place_type<Kind>, std::move(value))} {} \
  Union(const Union&);                                                                                     \
  Union(Union&&) noexcept;                                                                                 \
  Union& operator=(const Union&);                                                                          \
  Union& operator=(Union&&) noexcept;                                                                      \
  ~Union();
