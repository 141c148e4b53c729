#include <algorithm>

#include "base/strings.h"
#include "query/ast/shapes.h"
#include "query/ast/statement.h"
#include "query/ast/walk.h"

namespace quorvane::sql {
namespace {

struct Comparer {
  bool ignores_spelling;

  bool operator()(const SqlExpr& a, const SqlExpr& b) const {
    return ignores_spelling ? same_kind(without_parens(a), without_parens(b)) : same_kind(a, b);
  }

  bool operator()(const Function& a, const Function& b) const {
    return (ignores_spelling ? equals_ignoring_case(a.name, b.name) : a.name == b.name) && (*this)(a.args, b.args);
  }

  template <class T>
  bool operator()(const T& a, const T& b) const {
    if constexpr (RecordShape<T>) {
      return a.with_fields([&](const auto&... left) {
        return b.with_fields([&](const auto&... right) { return ((*this)(left, right) && ...); });
      });
    } else if constexpr (UnionShape<T>) {
      return same_kind(a, b);
    } else if constexpr (PointerShape<T> || OptionalShape<T>) {
      return a && b ? (*this)(*a, *b) : !a && !b;
    } else if constexpr (ListShape<T>) {
      return std::equal(a.begin(), a.end(), b.begin(), b.end(), *this);
    } else if constexpr (PairShape<T>) {
      return (*this)(a.first, b.first) && (*this)(a.second, b.second);
    } else {
      return a == b;
    }
  }

  template <UnionShape T>
  bool same_kind(const T& a, const T& b) const {
    return a.visit([&]<class Kind>(const Kind& left) -> bool {
      const Kind* right = b.template as<Kind>();
      return right && (*this)(left, *right);
    });
  }
};

constexpr Comparer kExact{.ignores_spelling = false};

}  // namespace

bool operator==(const SqlExpr& a, const SqlExpr& b) { return kExact(a, b); }
bool operator==(const SelectStatement& a, const SelectStatement& b) { return kExact(a, b); }
bool operator==(const SqlStatement& a, const SqlStatement& b) { return kExact(a, b); }

bool equivalent(const SqlExpr& a, const SqlExpr& b) { return Comparer{.ignores_spelling = true}(a, b); }

}  // namespace quorvane::sql
