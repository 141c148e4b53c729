#include "query/binder/source_columns.h"

#include <algorithm>

#include "base/strings.h"
#include "query/ast/expression.h"

namespace quorvane {
namespace {

bool matches(const NamedSource& source, std::string_view qualifier, QualifierMatch match) {
  if (match == QualifierMatch::label) return source.label == qualifier;
  auto without_database = [](std::string_view name) { return name.substr(name.rfind('.') + 1); };
  const std::string& name = match == QualifierMatch::similar_label ? source.label : source.table;
  return equals_ignoring_case(without_database(name), without_database(qualifier));
}

}  // namespace

void NamedSource::add_column(std::string name, Slot slot, TypePtr type) {
  columns.push_back({name, std::move(name), std::move(type)});
  slots.push_back(slot);
}

Slot SourceColumn::use() const {
  if (source->shared) source->shared->is_read[position] = true;
  return source->slots[position];
}

std::string SourceColumn::labelled_name() const {
  const std::string& name = (*this)->name;
  return source->label.empty() ? concat(name, "_right") : concat(source->label, '.', name);
}

SourceColumn column_of(const NamedSource& source, std::string_view name) {
  auto found = std::ranges::find(source.columns, name, &ScopeColumn::name);
  if (found == source.columns.end()) return {};
  return {&source, static_cast<size_t>(found - source.columns.begin())};
}

void SourceColumns::add(NamedSource source) {
  for (size_t i = 0; i < source.columns.size(); ++i)
    if (first_named(source.columns[i].name)) source.columns[i].shown_as = SourceColumn{&source, i}.labelled_name();
  sources_.push_back(std::move(source));
}

void SourceColumns::show_key(std::string_view name, bool shown) {
  NamedSource& source = sources_.back();
  size_t position = column_of(source, name).position;
  source.columns[position].hidden = !shown;
  source.columns[position].shown_as = SourceColumn{&source, position}.labelled_name();
}

SourceColumn SourceColumns::first_named(std::string_view name) const {
  for (const NamedSource& source : sources_)
    if (SourceColumn column = column_of(source, name)) return column;
  return {};
}

std::optional<SourceColumn> SourceColumns::find(const sql::Name& name, QualifierMatch match) const {
  const NamedSource* source = source_called(name.table, match);
  SourceColumn column = source ? column_of(*source, name.column) : SourceColumn{};
  if (!column && match == QualifierMatch::label) column = first_named(name.text());
  return source || column ? std::optional(column) : std::nullopt;
}

SourceColumn SourceColumns::find(const sql::Name& name) const {
  if (name.table.empty()) return first_named(name.column);
  for (QualifierMatch match : kQualifierMatches)
    if (auto column = find(name, match)) return *column;
  return {};
}

const NamedSource* SourceColumns::source_called(std::string_view qualifier) const {
  for (QualifierMatch match : kQualifierMatches)
    if (const NamedSource* source = source_called(qualifier, match)) return source;
  return nullptr;
}

const NamedSource* SourceColumns::source_called(std::string_view qualifier, QualifierMatch match) const {
  if (match == QualifierMatch::only_source) return sources_.size() == 1 ? &sources_.front() : nullptr;
  auto found =
      std::ranges::find_if(sources_, [&](const NamedSource& source) { return matches(source, qualifier, match); });
  return found == sources_.end() ? nullptr : &*found;
}

}  // namespace quorvane
