// The columns that the sources of one SELECT bring, under the names by which its clauses find them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "query/binder/bound_select.h"
#include "query/expressions/scope.h"

namespace quorvane {

/// Says how well a qualifier must fit a source. A worse fit counts only where no query around has a better one.
enum class QualifierMatch {
  label,
  similar_label,  // It differs in letter case or in the database in front.
  table_name,     // It is the name behind an alias.
  only_source,    // Any qualifier will do if there is just one source.
};

inline constexpr QualifierMatch kFitsFromBestToWorst[] = {QualifierMatch::label, QualifierMatch::similar_label,
                                                          QualifierMatch::table_name, QualifierMatch::only_source};

struct NamedSource {
  std::string label = {};
  std::string table = {};  // Is empty unless FROM names a table, a view or a WITH query.
  std::vector<ScopeColumn> columns = {};
  Slots slots = {};
  SharedRows* shared = nullptr;

  void add_column(std::string name, Slot, TypePtr);
};

/// Points at a column while its source stays in the list, or at nothing.
struct SourceColumn {
  const NamedSource* source = nullptr;
  size_t position = 0;

  explicit operator bool() const { return source; }
  const ScopeColumn* operator->() const { return &source->columns[position]; }
  bool operator==(const SourceColumn&) const = default;

  /// Returns its slot, and notes that somebody reads it.
  Slot use() const;

  /// Returns the name for where its own is taken: b.name.
  std::string labelled_name() const;
};

/// Returns the first column of that name.
SourceColumn column_of(const NamedSource&, std::string_view name);

class SourceColumns {
 public:
  /// Shows the columns whose names are taken under their labels.
  void add(NamedSource);
  void remove_last() { sources_.pop_back(); }

  /// Gives the column of the last source that a join compares its place in `*`: none, or one under its label.
  void show_key(std::string_view name, bool shown);

  const std::vector<NamedSource>& sources() const { return sources_; }

  /// Returns the column of the first source that has one of this name.
  SourceColumn first_named(std::string_view name) const;

  /// Returns nothing if no source fits the qualifier, else what that source has. A column whose own name holds the
  /// dot fits as well as a label.
  std::optional<SourceColumn> find(const sql::Name&, QualifierMatch) const;

  /// These take the best fit, as if there were no query around.
  SourceColumn find(const sql::Name&) const;
  const NamedSource* source_called(std::string_view qualifier) const;

 private:
  const NamedSource* source_called(std::string_view qualifier, QualifierMatch) const;

  std::vector<NamedSource> sources_;
};

}  // namespace quorvane
