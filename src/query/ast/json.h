// The stored form of trees: compact JSON that follows from the lists of fields.
//
//   a node                 {"table":"t","if_exists":true}     every field, absent ones as null
//   a kind of a union      {"DropTable":{...}}, {"Column":"a"}, or "Commit" if it holds nothing
//   a list, a pair         [...]
//   a float                1.0, 1e20, 1e-5; null if it isn't finite
//
// A reader also takes fields in any order or as an array, skips unknown ones, and refuses more than
// 127 levels. Operator chains are written as left-leaning binary trees; if a text would then be too deep,
// its chains of AND and OR are written as balanced trees.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "query/ast/select.h"

namespace quorvane::sql {

std::string to_json(const SqlStatement&);

/// Throws invalid_data, saying what was expected and where.
SqlStatement statement_from_json(std::string_view);

/// Returns the JSON of one view's query. Throws invalid_input unless it will read back from a catalog.
std::string serialize_select_statement_json(const SelectStatement&);

/// The content of a database's file of views: {"views":{"name":{...}}}.
struct ViewCatalog {
  std::map<std::string, Node<SelectStatement>> views;
  SQL_FIELDS(ViewCatalog, views)
};

/// Throws invalid_input unless the text reads back as the same views.
std::string serialize_view_catalog_json(const ViewCatalog&);

/// Throws invalid_data, saying what was expected and where.
ViewCatalog view_catalog_from_json(std::string_view);

}  // namespace quorvane::sql
