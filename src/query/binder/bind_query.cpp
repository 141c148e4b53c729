#include <arrow/record_batch.h>
#include <arrow/type.h>

#include <algorithm>

#include "base/numbers.h"
#include "data/array_writer.h"
#include "data/text_column.h"
#include "query/ast/forms.h"
#include "query/binder/binder.h"
#include "query/expressions/casts.h"

namespace quorvane {
namespace {

constexpr SetOperator kOperatorOfSetOp[] = {SetOperator::unite, SetOperator::intersect, SetOperator::except};

/// Returns the output's types, with Arrow's null type for NULL literals.
std::vector<TypePtr> branch_types(const BoundSelect& select, const SlotTable& slots) {
  std::vector<TypePtr> types;
  for (const OutputColumn& column : select.output) {
    BoundPtr value = slots.reading(column.slot);
    types.push_back(value->kind() == Kind::null ? arrow::null() : value->type());
  }
  return types;
}

void require_same_width(const std::vector<TypePtr>& left, const std::vector<TypePtr>& right) {
  if (left.size() != right.size())
    throw Error{ErrorKind::invalid_data, "Set operation requires same number of columns"};
}

/// Widens integers beside floats, and gives a NULL column the other side's type.
TypePtr type_for_both(const TypePtr& left, const TypePtr& right, size_t column) {
  if (left->Equals(right) || right->id() == arrow::Type::NA) return left;
  if (left->id() == arrow::Type::NA) return right;
  if (is_bytes(*left) && is_bytes(*right)) return arrow::large_binary();
  if (arrow::is_numeric(left->id()) && arrow::is_numeric(right->id()))
    return arrow::is_floating(left->id()) || arrow::is_floating(right->id()) ? arrow::float64() : arrow::int64();
  throw Error(ErrorKind::invalid_data, "Set operation has incompatible types in column ", column + 1, ": ",
              type_name(*left), " and ", type_name(*right), "; cast one side");
}

Slots converted_output(const BoundSelect& select, const std::vector<TypePtr>& types, SlotTable& slots) {
  Slots columns;
  for (size_t i = 0; i < types.size(); ++i)
    columns.push_back(slots.computing(convert(slots.reading(select.output[i].slot), types[i])));
  return columns;
}

/// A chain of set operations with the types of its result.
struct Branches {
  SetOperations operations;
  std::vector<TypePtr> types = {};

  const std::vector<OutputColumn>& names() const { return operations.branches.front().select->output; }

  Slots add_result_slots(SlotTable& slots) const {
    Slots columns;
    for (const TypePtr& type : types) columns.push_back(slots.add({type}));
    return columns;
  }
};

Branches bind_branches(const sql::SelectStatement& first, std::span<const sql::SetOperation> rest,
                       const BindContext& bind_context) {
  SlotTable& slots = *bind_context.slots;
  Branches bound{{{{.select = bind_select(first, bind_context, ColumnsBy::position)}}}};
  std::vector<SetBranch>& branches = bound.operations.branches;
  bound.types = branch_types(*branches.front().select, slots);
  for (const sql::SetOperation& next : rest) {
    SelectPtr select = bind_select(*next.operand, bind_context, ColumnsBy::position);
    const std::vector<TypePtr> own = branch_types(*select, slots);
    require_same_width(bound.types, own);
    for (size_t i = 0; i < own.size(); ++i) bound.types[i] = type_for_both(bound.types[i], own[i], i);
    branches.push_back({kOperatorOfSetOp[static_cast<size_t>(next.set_op)], next.all, std::move(select)});
  }
  std::ranges::replace(bound.types, arrow::null(), arrow::int64());
  for (SetBranch& branch : branches) branch.columns = converted_output(*branch.select, bound.types, slots);
  return bound;
}

std::shared_ptr<BoundSelect> bind_union(const sql::UnionStatement& statement, const BindContext& bind_context) {
  auto binder = std::make_unique<SelectBinder>(bind_context);
  Branches bound = bind_branches(*statement.first, statement.rest, bind_context);
  Slots columns = bound.add_result_slots(*bind_context.slots);
  const std::vector<OutputColumn>& names = bound.names();
  binder->bind_combined({std::move(bound.operations), std::move(columns)}, names, statement);
  return binder->finish();
}

/// Runs the report, since only that tells its columns, and selects all of its rows.
std::shared_ptr<BoundSelect> bind_report(const sql::SqlStatement& report, const BindContext& bind_context) {
  auto binder = std::make_unique<SelectBinder>(bind_context);
  const BatchPtr rows = bind_context.memo->run_report(report);
  BoundSource source{std::make_shared<SharedRows>(SharedRows{{}, std::vector(rows->num_columns(), true), rows})};
  std::vector<OutputColumn> names;
  for (const auto& field : rows->schema()->fields())
    names.push_back({field->name(), source.columns.emplace_back(bind_context.slots->add({field->type()}))});
  binder->bind_combined(std::move(source), names, {});
  return binder->finish();
}

/// Gives the first columns the names that WITH lists for them, and drops the others.
void rename_columns(std::vector<OutputColumn>& columns, const sql::Cte& cte) {
  if (cte.column_aliases.empty()) return;
  columns.resize(std::min(columns.size(), cte.column_aliases.size()));
  for (size_t i = 0; i < columns.size(); ++i) columns[i] = {cte.column_aliases[i], columns[i].slot};
}

/// Drops the `_id` that a lone star shows, if WITH lists a name for each of the other columns.
void skip_unnamed_ids(std::vector<OutputColumn>& columns, const sql::Cte& cte) {
  auto is_id = [](const OutputColumn& column) { return is_id_name(column.name); };
  const size_t others = columns.size() - std::ranges::count_if(columns, is_id);
  if (others > 0 && others == cte.column_aliases.size()) std::erase_if(columns, is_id);
}

/// Tells whether the query names itself, or throws if it does so where it may not.
bool recurses(const sql::Cte& cte) {
  if (!cte.recursive) return false;
  size_t references = count_references(*cte.body, cte.name);
  if (references == 0) return false;
  auto* body = cte.body->as<sql::UnionStatement>();
  if (body && body->rest.back().set_op == sql::SetOp::Union &&
      count_references(*body->rest.back().operand, cte.name) == references)
    return true;
  throw Error{ErrorKind::invalid_input, "Recursive query '", cte.name,
              "' may name itself only in the last branch of a UNION"};
}

/// Binds the last branch of a recursive query, whose name there means the rows of the previous round.
struct RoundBinder {
  const sql::Cte& cte;
  WithPtr earlier;
  StatementMemo* memo;
  std::vector<TypePtr> types;
  ArrowSchemaPtr shown;

  BoundQuery operator()(const BatchPtr& before) const {
    auto rows = std::make_shared<SharedRows>(std::nullopt, std::vector<bool>(shown->num_fields(), true));
    if (before) {
      auto first = before->columns().begin();
      rows->rows = make_batch(shown, before->num_rows(), {first, first + shown->num_fields()});
    }
    auto itself = std::make_shared<const WithQuery>(cte, earlier, rows, shown);

    BoundQuery round;
    const sql::SelectStatement& branch = *cte.body->as<sql::UnionStatement>()->rest.back().operand;
    auto select = bind_select(branch, {memo, &round.slots, itself, nullptr, true}, ColumnsBy::position);
    check_types(branch_types(*select, round.slots));
    Slots columns = converted_output(*select, types, round.slots);
    for (size_t i = 0; i < columns.size(); ++i) select->output[i].slot = columns[i];
    round.select = std::move(select);
    return round;
  }

  void check_types(const std::vector<TypePtr>& branch) const {
    require_same_width(types, branch);
    for (size_t i = 0; i < types.size(); ++i) {
      const arrow::DataType& type = *branch[i];
      bool widens = kind_of(type) == Kind::integer && kind_of(*types[i]) == Kind::floating;
      if (type.id() == arrow::Type::NA || widens || type.Equals(*types[i])) continue;
      throw Error(ErrorKind::invalid_input, "Column ", i + 1, " of recursive query '", cte.name, "' is ",
                  type_name(*types[i]), " in its first branch but ", type_name(type), " in its last; CAST one of them");
    }
  }
};

std::shared_ptr<BoundSelect> bind_recursion(const sql::Cte& cte, const BindContext& bind_context) {
  const auto& body = *cte.body->as<sql::UnionStatement>();
  auto binder = std::make_unique<SelectBinder>(bind_context);
  Branches anchor = bind_branches(*body.first, std::span(body.rest).first(body.rest.size() - 1), bind_context);
  Slots columns = anchor.add_result_slots(*bind_context.slots);
  std::vector<OutputColumn> names = anchor.names();
  rename_columns(names, cte);

  arrow::FieldVector shown;
  for (size_t i = 0; i < names.size(); ++i) shown.push_back(arrow::field(names[i].name, anchor.types[i]));
  RoundBinder bind_round{cte, bind_context.with, bind_context.memo, anchor.types, arrow::schema(std::move(shown))};
  bind_round(nullptr);  // Finds its errors, and takes its snapshots, before the first row.

  Recursion recursion{cte.name, std::move(anchor.operations), body.rest.back().all, kNoLimit, std::move(bind_round)};
  if (body.limit && body.order_by.empty()) recursion.enough = saturating_add(*body.limit, body.offset.value_or(0));
  binder->bind_combined({std::move(recursion), std::move(columns)}, names, body);
  return binder->finish();
}

}  // namespace

bool is_query(const sql::SqlStatement& statement) {
  if (auto* cte = statement.as<sql::Cte>()) return gives_rows(*cte->body) && is_query(*cte->main);
  return statement.is<sql::SelectStatement>() || statement.is<sql::UnionStatement>();
}

bool is_report(const sql::SqlStatement& statement) {
  if (auto* explain = statement.as<sql::Explain>()) return !explain->analyze;
  return statement.is<sql::ShowTables>() || statement.is<sql::ShowDatabases>() || statement.is<sql::ShowColumns>() ||
         statement.is<sql::ShowFtsIndexes>() || statement.is<sql::Describe>() || statement.is<sql::Pragma>();
}

bool gives_rows(const sql::SqlStatement& statement) { return is_query(statement) || is_report(statement); }

std::shared_ptr<BoundSelect> bind_query(const sql::SqlStatement& statement, const BindContext& bind_context,
                                        ColumnsBy columns_by) {
  if (auto* select = statement.as<sql::SelectStatement>()) return bind_select(*select, bind_context, columns_by);
  if (auto* combined = statement.as<sql::UnionStatement>()) return bind_union(*combined, bind_context);
  if (is_report(statement)) return bind_report(statement, bind_context);
  const sql::Cte& cte = *statement.as<sql::Cte>();
  BindContext inside = bind_context;
  inside.with = enter_with(cte, bind_context.with, bind_context.context());
  return bind_query(*cte.main, inside, columns_by);
}

SelectPtr bind_with_body(const WithQuery& query, BindContext bind_context) {
  const sql::Cte& cte = query.cte;
  if (!gives_rows(*cte.body))
    throw Error{ErrorKind::invalid_data, "CTE body must return a result set: '", cte.name, "' is no query"};
  bind_context.with = query.earlier;
  if (recurses(cte)) return bind_recursion(cte, bind_context);
  // Names count the items of a list, but the columns of a lone star as it shows them anywhere.
  auto* body = cte.body->as<sql::SelectStatement>();
  bool names_items = !cte.column_aliases.empty() && body && body->columns.size() > 1;
  auto select = bind_query(*cte.body, bind_context, names_items ? ColumnsBy::position : ColumnsBy::name);
  if (body && sql::is_lone_star(*body)) skip_unnamed_ids(select->output, cte);
  rename_columns(select->output, cte);
  return select;
}

}  // namespace quorvane
