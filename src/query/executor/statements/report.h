// Builds the small table with which a statement reports something, row by row.
#pragma once

#include <initializer_list>
#include <string>
#include <variant>
#include <vector>

#include "data/schema.h"
#include "query/session/result.h"

namespace quorvane {

class Report {
 public:
  struct Heading {
    std::string name;
    ColumnType type = ColumnType::string;
    bool nullable = false;
  };

  Report(std::initializer_list<Heading> headings) : headings_(headings) {}

  /// Takes a text, a count or any other value for each heading.
  void add(std::initializer_list<std::variant<std::string_view, uint64_t, Value>> row);

  ExecutionResult finish() const;

 private:
  std::vector<Heading> headings_;
  std::vector<Value> cells_;
};

}  // namespace quorvane
