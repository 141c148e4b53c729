// Writes any tree as JSON or as debug text.
#include <ranges>

#include "query/ast/json.h"
#include "query/ast/notation.h"
#include "query/ast/print.h"
#include "query/ast/shapes.h"
#include "query/ast/stored_form.h"

namespace quorvane::sql {
namespace {

enum class ChainShape { left_leaning, balanced };

class TreeWriter {
 public:
  TreeWriter(Notation notation, ChainShape chain_shape) : out_(notation), chain_shape_(chain_shape) {}

  std::string text_of(const auto& tree) && {
    write(tree);
    return std::move(out_).finish();
  }

 private:
  void write(const std::string& text) { out_.string(text); }
  void write(bool value) { out_.boolean(value); }
  void write(const Value& value) { out_.value(value); }
  void write(DataType type) { out_.unit(traits(type).name); }

  template <class T>
  void write(const T& part) {
    if constexpr (HasStoredForm<T>) {
      write(to_stored(part));
    } else if constexpr (RecordShape<T>) {
      write_record(part);
    } else if constexpr (UnionShape<T>) {
      part.visit([this](const auto& kind) { this->write_kind(kind); });
    } else if constexpr (OptionalShape<T> || std::is_same_v<T, OptionalExpr>) {
      if (!part) return out_.absent();
      out_.open_present();
      write(*part);
      out_.close_present();
    } else if constexpr (PointerShape<T>) {
      write(*part);
    } else if constexpr (ListShape<T>) {
      out_.list(part, [this](const auto& element) { this->write(element); });
    } else if constexpr (PairShape<T>) {
      out_.open_pair();
      write(part.first);
      out_.separator();
      write(part.second);
      out_.close_pair();
    } else if constexpr (std::is_enum_v<T>) {
      out_.unit(names_of(part)[static_cast<size_t>(part)]);
    } else {
      out_.number(part);
    }
  }

  void write(const ValueRows& rows) {
    out_.list(std::views::iota(size_t{0}, rows.size()), [&](size_t row) {
      out_.list(std::views::iota(size_t{0}, rows.row(row).size()), [&](size_t column) {
        if (rows.is_default(row, column)) return out_.unit("Default");
        write_tagged("Value", rows.row(row)[column]);
      });
    });
  }

  void write_field(std::string_view name, const auto& content) {
    out_.separator();
    out_.field(name);
    write(content);
  }

  void write_field(std::string_view name, const AddedField& content) {
    if (content.value) write_field(name, content.value);
  }

  template <class Record>
  void write_record(const Record& record) {
    std::string_view names = Record::kFieldNames;
    out_.open_record(Record::kName);
    record.with_fields([&](const auto& first, const auto&... others) {
      out_.field(take_field_name(names));
      this->write(first);
      (this->write_field(take_field_name(names), others), ...);
    });
    out_.close_record();
  }

  void write_tagged(std::string_view name, const auto& content) {
    out_.open_tag(name);
    write(content);
    out_.close_tag();
  }

  template <class Kind>
  void write_kind(const Kind& kind) {
    if constexpr (Kind::kFieldNames.empty()) {
      out_.unit(Kind::kName);
    } else if constexpr (WrapperShape<Kind>) {
      kind.with_fields([this](const auto& content) { this->write_tagged(Kind::kName, content); });
    } else {
      out_.open_kind(Kind::kName);
      write(kind);
      out_.close_kind();
    }
  }

  void write_kind(const All& all) {
    if (all.table.empty()) return out_.unit(All::kName);
    write_tagged(All::kName, all.table);
  }

  void write_kind(const SelectStatement& select) { write_tagged(kKindName<SelectStatement>, select); }

  // A chain of n operations is stored as n nested pairs. All are opened first, so that no recursion is needed.

  void write_kind(const UnionStatement& chain) {
    for (size_t count = 0; count < chain.rest.size(); ++count) {
      out_.open_tag(kKindName<UnionStatement>);
      out_.open_record(UnionStatement::kName);
      out_.field("left");
    }
    write_kind(*chain.first);
    const UnionStatement without_clauses;
    for (const SetOperation& operation : chain.rest) {
      const UnionStatement& clauses = &operation == &chain.rest.back() ? chain : without_clauses;
      out_.separator();
      out_.field("right");
      write_kind(*operation.operand);
      write_field("all", operation.all);
      write_field("set_op", operation.set_op);
      write_field("order_by", clauses.order_by);
      write_field("limit", clauses.limit);
      write_field("offset", clauses.offset);
      out_.close_record();
      out_.close_tag();
    }
  }

  void write_kind(const BinaryOp& chain) {
    if (chain_shape_ == ChainShape::balanced && chain.precedence() <= Precedence::And)
      return write_balanced(*chain.first, chain.rest);
    for (size_t count = 0; count < chain.rest.size(); ++count) open_operation();
    write(*chain.first);
    for (const auto& [op, operand] : chain.rest) close_operation(op, *operand, {});
  }

  void write_balanced(const SqlExpr& first, std::span<const Operation> rest) {
    if (rest.empty()) return write(first);
    const size_t middle = rest.size() / 2;
    open_operation();
    write_balanced(first, rest.first(middle));
    close_operation(rest[middle].op, *rest[middle].operand, rest.subspan(middle + 1));
  }

  void open_operation() {
    out_.open_kind(BinaryOp::kName);
    out_.open_record(BinaryOp::kName);
    out_.field("left");
  }

  void close_operation(BinaryOperator op, const SqlExpr& right, std::span<const Operation> rest_of_right) {
    write_field("op", op);
    out_.separator();
    out_.field("right");
    write_balanced(right, rest_of_right);
    out_.close_record();
    out_.close_kind();
  }

  TreeText out_;
  ChainShape chain_shape_;
};

std::string as_debug_text(const auto& tree) {
  return TreeWriter(Notation::debug, ChainShape::left_leaning).text_of(tree);
}

std::string as_json(const auto& tree, size_t depth_around) {
  std::string text = TreeWriter(Notation::json, ChainShape::left_leaning).text_of(tree);
  if (depth_around + json_depth(text) <= kMaxJsonDepth) return text;
  return TreeWriter(Notation::json, ChainShape::balanced).text_of(tree);
}

}  // namespace

std::string debug_text(const SqlExpr& expr) { return as_debug_text(expr); }
std::string debug_text(const SelectStatement& select) { return as_debug_text(select); }
std::string debug_text(const SqlStatement& statement) { return as_debug_text(statement); }
std::string debug_text(const Value& value) { return as_debug_text(value); }
std::string debug_text(BinaryOperator op) { return as_debug_text(op); }
std::string debug_quote(std::string_view text) { return as_debug_text(std::string(text)); }

std::string to_json(const SqlStatement& statement) { return as_json(statement, 0); }
std::string to_json(const SelectStatement& select, size_t depth_around) { return as_json(select, depth_around); }

}  // namespace quorvane::sql
