// The tables of pg_catalog and information_schema that the server emulates. Their rows are made anew for every query,
// from the tables of the served directory and of the databases in it.
#pragma once

#include <string_view>
#include <vector>

#include "base/arrow.h"
#include "data/value.h"
#include "storage/table/database.h"

namespace quorvane::postgres {

inline constexpr std::string_view kDatabaseName = "quorvane";
inline constexpr std::string_view kSchemaName = "public";

struct Setting {
  std::string_view name, value;
};

inline constexpr Setting kSettings[] = {{"server_version", "15.0"},
                                        {"server_encoding", "UTF8"},
                                        {"client_encoding", "UTF8"},
                                        {"standard_conforming_strings", "on"},
                                        {"search_path", kSchemaName}};

using CatalogRows = std::vector<std::vector<Value>>;

struct CatalogTable {
  std::string_view name;  // With its schema, unless that is pg_catalog.
  arrow::FieldVector columns;
  CatalogRows (*rows)(Database& root);

  /// Returns the rows in the types of `columns`.
  BatchPtr batch(const CatalogRows&) const;

  /// Returns the rows in the types that the engine computes with, where every integer is an Int64.
  BatchPtr engine_batch(const CatalogRows&) const;
};

/// Returns null if no such table is emulated.
const CatalogTable* find_catalog_table(std::string_view name);

}  // namespace quorvane::postgres
