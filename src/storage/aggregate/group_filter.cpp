#include "storage/aggregate/group_filter.h"

#include <arrow/array.h>

#include <algorithm>
#include <map>

#include "base/numbers.h"
#include "storage/snapshot/live_rows.h"

namespace quorvane {

class GroupFilter::Program {
 public:
  /// What each row of a block has for its key: the instruction of its code.
  using Instructions = std::array<uint32_t, kFilterBlockRows>;

  virtual ~Program() = default;

  /// Writes which rows of a block pass, given the outcomes of the number tests.
  virtual void run(const Instructions&, std::span<const BlockBits> outcomes, BlockBits& passing) const = 0;

  /// Tells whether a row of any group passes with the outcomes that the first row of a block has.
  virtual bool can_pass(std::span<const BlockBits> outcomes) const = 0;

  std::vector<uint32_t> instruction_of_code;
};

namespace {

using Needs = Filter::Needs;

bool has_test(const Filter& filter, FunctionRef<bool(const ColumnPredicate&)> is_wanted) {
  return std::ranges::any_of(filter.tests, is_wanted) ||
         std::ranges::any_of(filter.parts, [&](const Filter& part) { return has_test(part, is_wanted); });
}

template <class... Kinds>
bool accepts_one_of(const ColumnPredicate& test) {
  return (std::holds_alternative<Kinds>(test.accepted) || ...);
}

bool is_number_test(const ColumnPredicate& test) {
  return accepts_one_of<AnyValue, Range<int64_t>, Range<double>, OneOf<int64_t>, OneOf<double>>(test);
}

/// Returns which codes of the key pass a test of it.
std::vector<BlockBits> test_values(ColumnPredicate test, const ArrayPtr& values, CallContext& context) {
  const TableSchema schema{{{.name = "key", .type = ColumnType::string}}};
  const SegmentView view{make_segment(rows_with_ids(RowIds(values->length()), {values}))};
  SegmentReader reader(schema, view, context);
  test.column = 0;
  const PreparedPredicatePtr prepared = prepare_predicate(test);
  const SegmentFilter filter = prepared->on(reader, values->length());
  std::vector<BlockBits> passing;
  for (int64_t first = 0; first < values->length(); first += kFilterBlockRows)
    filter.passes({first, std::min(kFilterBlockRows, values->length() - first)}, passing.emplace_back());
  return passing;
}

/// An AND or OR over number tests and nested ones. Without any it is a constant: true for AND, false for OR.
struct Remainder {
  Needs needs = Needs::all;
  std::vector<size_t> tests = {};
  std::vector<Remainder> parts = {};

  bool operator<(const Remainder& other) const {
    if (needs != other.needs || tests != other.tests)
      return std::tie(needs, tests) < std::tie(other.needs, other.tests);
    return std::lexicographical_compare(parts.begin(), parts.end(), other.parts.begin(), other.parts.end());
  }

  bool is_constant() const { return tests.empty() && parts.empty(); }

  BlockBits evaluate(std::span<const BlockBits> outcomes) const {
    // OR is computed as the AND of the complements, complemented.
    const uint64_t flip = needs == Needs::all ? 0 : ~uint64_t{0};
    BlockBits result;
    result.fill(~uint64_t{0});
    auto add = [&](const BlockBits& bits) {
      for (size_t i = 0; i < result.size(); ++i) result[i] &= bits[i] ^ flip;
    };
    for (size_t test : tests) add(outcomes[test]);
    for (const Remainder& part : parts) add(part.evaluate(outcomes));
    for (uint64_t& word : result) word ^= flip;
    return result;
  }
};

/// A filter whose key tests have been evaluated for every code.
struct FusedPredicate {
  Needs needs;
  std::vector<std::vector<BlockBits>> key_tests = {};
  std::vector<size_t> number_tests = {};
  std::vector<FusedPredicate> parts = {};

  /// Constant folding: returns what is left of the predicate within one group.
  Remainder for_code(uint32_t code) const {
    const bool decisive = needs == Needs::any;
    const Remainder decided{decisive ? Needs::all : Needs::any};
    for (const std::vector<BlockBits>& passing : key_tests)
      if (get_bit(passing[code / kFilterBlockRows].data(), code % kFilterBlockRows) == decisive) return decided;
    Remainder remainder{needs, number_tests};
    for (const FusedPredicate& part : parts) {
      Remainder rest = part.for_code(code);
      if (!rest.is_constant())
        remainder.parts.push_back(std::move(rest));
      else if (rest.needs == decided.needs)
        return decided;
    }
    return remainder;
  }
};

FusedPredicate compile_fused_predicate(const Filter& filter, int key_column, const ArrayPtr& key_values,
                                       std::vector<PreparedPredicatePtr>& number_tests, CallContext& context) {
  FusedPredicate predicate{filter.needs};
  for (const ColumnPredicate& test : filter.tests) {
    if (test.column == key_column) {
      predicate.key_tests.push_back(test_values(test, key_values, context));
    } else {
      predicate.number_tests.push_back(number_tests.size());
      number_tests.push_back(prepare_predicate(test));
    }
  }
  for (const Filter& part : filter.parts)
    predicate.parts.push_back(compile_fused_predicate(part, key_column, key_values, number_tests, context));
  return predicate;
}

/// The distinct remainders of a predicate, and the one that each code has.
struct Remainders {
  Remainders(const FusedPredicate& predicate, uint32_t codes) {
    std::map<Remainder, uint32_t> numbers;
    for (uint32_t code = 0; code < codes; ++code) {
      const auto [known, is_new] = numbers.emplace(predicate.for_code(code), distinct.size());
      if (is_new) distinct.push_back(known->first);
      of_code.push_back(known->second);
    }
  }

  std::vector<Remainder> distinct;
  std::vector<uint32_t> of_code;
};

constexpr size_t kMostLutTests = 3;

template <size_t Tests>
QUORVANE_HOT_LOOP void lut_lane_kernel(const uint32_t* tables, const BlockBits* outcomes, BlockBits& passing) {
  for (size_t first = 0; first < kFilterBlockRows; first += 32) {
    uint32_t tested[Tests], word = 0;
    for (size_t test = 0; test < Tests; ++test) tested[test] = outcomes[test][first / 64] >> first % 64;
    for (uint32_t i = 0; i < 32; ++i) {
      uint32_t combination = 0;
      for (size_t test = 0; test < Tests; ++test) combination |= (tested[test] >> i & 1) << test;
      word |= (tables[first + i] >> combination & 1) << i;
    }
    passing[first / 64] |= uint64_t{word} << first % 64;
  }
}

/// The instruction of a code is a truth table: its bit c tells whether a row passes if the outcomes are the bits of c.
template <size_t Tests>
class LutProgram final : public GroupFilter::Program {
 public:
  explicit LutProgram(const Remainders& remainders) {
    const BlockBits all_combinations[kMostLutTests] = {{0b10101010}, {0b11001100}, {0b11110000}};
    std::vector<uint8_t> tables;
    for (const Remainder& remainder : remainders.distinct)
      any_table_ |= tables.emplace_back(remainder.evaluate(all_combinations)[0]);
    for (uint32_t remainder : remainders.of_code) instruction_of_code.push_back(tables[remainder]);
  }

  void run(const Instructions& tables, std::span<const BlockBits> outcomes, BlockBits& passing) const override {
    lut_lane_kernel<Tests>(tables.data(), outcomes.data(), passing);
  }

  bool can_pass(std::span<const BlockBits> outcomes) const override {
    uint32_t combination = 0;
    for (size_t test = 0; test < Tests; ++test) combination |= (outcomes[test][0] & 1) << test;
    return any_table_ >> combination & 1;
  }

 private:
  uint32_t any_table_ = 0;
};

QUORVANE_HOT_LOOP void pass_members(const uint32_t* remainders, uint32_t remainder, const BlockBits& outcome,
                                    BlockBits& passing) {
  for (size_t first = 0; first < kFilterBlockRows; first += 32) {
    uint32_t members = 0;
    for (uint32_t i = 0; i < 32; ++i) members |= uint32_t{remainders[first + i] == remainder} << i;
    passing[first / 64] |= uint64_t{members} << first % 64 & outcome[first / 64];
  }
}

/// The instruction of a code is the number of its remainder. Each remainder is evaluated on the whole block, and its
/// outcome counts for the rows that have it.
class GenericLanePlan final : public GroupFilter::Program {
 public:
  explicit GenericLanePlan(Remainders remainders) : remainders_(std::move(remainders.distinct)) {
    instruction_of_code = std::move(remainders.of_code);
  }

  void run(const Instructions& of_row, std::span<const BlockBits> outcomes, BlockBits& passing) const override {
    for (size_t remainder = 0; remainder < remainders_.size(); ++remainder) {
      const BlockBits outcome = remainders_[remainder].evaluate(outcomes);
      if (!is_empty(outcome)) pass_members(of_row.data(), remainder, outcome, passing);
    }
  }

  bool can_pass(std::span<const BlockBits> outcomes) const override {
    return std::ranges::any_of(remainders_,
                               [&](const Remainder& remainder) { return remainder.evaluate(outcomes)[0] & 1; });
  }

 private:
  std::vector<Remainder> remainders_;
};

std::unique_ptr<const GroupFilter::Program> make_program(Remainders remainders, size_t tests) {
  if (tests == 1) return std::make_unique<LutProgram<1>>(remainders);
  if (tests == 2) return std::make_unique<LutProgram<2>>(remainders);
  if (tests == 3) return std::make_unique<LutProgram<3>>(remainders);
  return std::make_unique<GenericLanePlan>(std::move(remainders));
}

}  // namespace

std::optional<Filter> extract_group_filter(Filter& filter, int key_column) {
  auto is_key_test = [&](const ColumnPredicate& test) { return test.column == key_column; };
  auto stays = [&](const Filter& part) {
    return !has_test(part, is_key_test) || !has_test(part, std::not_fn(is_key_test)) ||
           has_test(part, [&](const ColumnPredicate& test) { return !is_key_test(test) && !is_number_test(test); });
  };
  if (filter.needs != Needs::all) return std::nullopt;
  const auto mixed = std::ranges::stable_partition(filter.parts, stays);
  if (mixed.empty()) return std::nullopt;
  Filter extracted{.parts = {mixed.begin(), mixed.end()}};
  filter.parts.erase(mixed.begin(), mixed.end());
  return extracted;
}

GroupFilter::GroupFilter(const Filter& filter, int key_column, const KeyCoder& coder, CallContext& context)
    : coder_(coder) {
  const ArrayPtr values = coder.decode_all();
  const FusedPredicate predicate = compile_fused_predicate(filter, key_column, values, number_tests_, context);
  program_ = make_program(Remainders(predicate, values->length()), number_tests_.size());
}

GroupFilter::~GroupFilter() = default;

SegmentFilter GroupFilter::on(SegmentReader& reader) const {
  std::vector<SegmentFilter> tests;
  std::vector<BlockBits> outcomes;
  for (const PreparedPredicatePtr& test : number_tests_)
    outcomes.push_back({tests.emplace_back(test->on(reader, reader.view().segment->rows())).match != ZoneMatch::none});
  // A filter has no NOT above its tests, so no row passes unless one with the best possible outcomes does.
  if (!program_->can_pass(outcomes)) return {ZoneMatch::none};

  auto narrow = [this, tests = std::move(tests), outcomes = std::move(outcomes), instructions = Program::Instructions{},
                 read = coder_.on(reader, program_->instruction_of_code.data())](const RowSelection& block,
                                                                                 BlockBits& bits) mutable {
    read(block, instructions.data());
    for (size_t i = 0; i < tests.size(); ++i) tests[i].passes(block, outcomes[i]);
    BlockBits passing = {};
    program_->run(instructions, outcomes, passing);
    for (size_t i = 0; i < bits.size(); ++i) bits[i] &= passing[i];
  };
  return {ZoneMatch::some, std::move(narrow)};
}

}  // namespace quorvane
