// The columns that the sources of one SELECT provide, under the names by which its clauses find them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "query/binder/bound_select.h"
#include "query/expressions/scope.h"

namespace quorvane {

/// How closely a qualifier matches a source. A looser match counts only if no outer query has a closer one.
enum class QualifierMatch {
  label,
  similar_label,  // The qualifier differs in letter case or in its database prefix.
  table_name,     // The qualifier names a table that has an alias.
  only_source,    // Any qualifier will do if there is just one source.
};

inline constexpr QualifierMatch kQualifierMatches[] = {QualifierMatch::label, QualifierMatch::similar_label,
                                                       QualifierMatch::table_name, QualifierMatch::only_source};

struct NamedSource {
  std::string label = {};
  std::string table = {};  // Empty unless FROM names a table, a view or a WITH query.
  std::vector<ScopeColumn> columns = {};
  Slots slots = {};
  SharedRows* shared = nullptr;

  void add_column(std::string name, Slot, TypePtr);
};

/// A reference to a column, or to nothing. It is valid while its source stays in the list.
struct SourceColumn {
  const NamedSource* source = nullptr;
  size_t position = 0;

  explicit operator bool() const { return source; }
  const ScopeColumn* operator->() const { return &source->columns[position]; }
  bool operator==(const SourceColumn&) const = default;

  /// Returns the column's slot, and records that the column is read.
  Slot use() const;

  /// Returns the name to show when the plain one is taken, such as b.name.
  std::string labelled_name() const;
};

/// Returns the first column of that name.
SourceColumn column_of(const NamedSource&, std::string_view name);

class SourceColumns {
 public:
  /// Adds a source. Columns whose names are already taken are shown with the source's label in front.
  void add(NamedSource);
  void remove_last() { sources_.pop_back(); }

  /// Decides whether `*` omits the last source's join key, or shows it with the source's label in front.
  void show_key(std::string_view name, bool shown);

  const std::vector<NamedSource>& sources() const { return sources_; }

  /// Returns the column of the first source that has one of this name.
  SourceColumn first_named(std::string_view name) const;

  /// Returns nothing if no source matches the qualifier, and otherwise that source's column, if any. A column whose
  /// own name contains the dot matches as closely as a label.
  std::optional<SourceColumn> find(const sql::Name&, QualifierMatch) const;

  /// These take the closest match, as if there were no outer query.
  SourceColumn find(const sql::Name&) const;
  const NamedSource* source_called(std::string_view qualifier) const;

 private:
  const NamedSource* source_called(std::string_view qualifier, QualifierMatch) const;

  std::vector<NamedSource> sources_;
};

}  // namespace quorvane
