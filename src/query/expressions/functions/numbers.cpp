// Functions of numbers. An argument outside a function's domain gives NaN or NULL, never an error.

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numbers>
#include <random>

#include "base/strings.h"
#include "query/expressions/arithmetic.h"
#include "query/expressions/casts.h"
#include "query/expressions/functions/function.h"

namespace quorvane {
namespace {

using std::optional;

/// Chooses an overload by the type of the first argument.
BindCall by_type(BindCall on_integer, BindCall on_float) {
  return [=](FunctionCall& call) { return (call.argument(0)->kind() == Kind::floating ? on_float : on_integer)(call); };
}

/// Makes a function of one float that gives NULL for anything but a number.
BindCall of_float(double (*function)(double)) { return rows(function, WrongType::is_null); }

BindCall constant(double number) {
  return [number](FunctionCall&) { return make_constant(Value::float64(number)); };
}

int64_t absolute(int64_t number) {
  if (number == INT64_MIN) refuse_overflow(concat("ABS(", number, ')'));
  return std::abs(number);
}

BoundPtr same_integer(FunctionCall& call) { return coerce_argument(call, 0, Parameter::integer); }

enum class Rounding { nearest, towards_zero };

template <class T>
T power_of_ten(uint64_t exponent) {
  T power = 1;
  for (T square = 10; exponent; exponent /= 2, square *= square)
    if (exponent % 2) power *= square;
  return power;
}

template <Rounding kRounding>
double round_float(double number, optional<int64_t> given_digits) {
  auto whole = [](double scaled) { return kRounding == Rounding::nearest ? std::round(scaled) : std::trunc(scaled); };
  int64_t digits = std::clamp<int64_t>(given_digits.value_or(0), -1000, 1000);
  double factor = power_of_ten<double>(std::abs(digits));
  double scaled = digits >= 0 ? number * factor : number / factor;
  if (!(std::abs(scaled) < 0x1p53)) return number;  // It has no digits that far behind the point.
  if (whole(scaled) == 0) return whole(scaled);
  double rounded = digits >= 0 ? whole(scaled) / factor : whole(scaled) * factor;
  return std::isfinite(rounded) ? rounded : number;
}

template <Rounding kRounding>
int64_t round_integer(int64_t number, optional<int64_t> digits) {
  if (!digits || *digits >= 0) return number;
  if (*digits < -19) return 0;
  const auto unit = static_cast<__int128>(power_of_ten<uint64_t>(-*digits));
  __int128 half = kRounding == Rounding::nearest ? unit / 2 : 0;
  __int128 rounded = (number + (number < 0 ? -half : half)) / unit * unit;
  if (rounded != static_cast<int64_t>(rounded)) refuse_overflow(concat("ROUND(", number, ", ", *digits, ')'));
  return static_cast<int64_t>(rounded);
}

template <Rounding kRounding>
BindCall rounding() {
  return by_type(rows<round_integer<kRounding>>(), rows<round_float<kRounding>>());
}

optional<int64_t> remainder_of(int64_t number, int64_t divisor) {
  if (divisor == 0) return std::nullopt;
  return divisor == -1 ? 0 : number % divisor;
}

template <double (*kLogarithm)(double)>
double logarithm(double number) {
  return number > 0 ? kLogarithm(number) : std::numeric_limits<double>::quiet_NaN();
}

optional<double> logarithm_to_base(double base, double number) {
  return base > 0 && base != 1 && number > 0 ? optional(std::log(number) / std::log(base)) : std::nullopt;
}

BoundPtr bind_log(FunctionCall& call) {
  static const BindCall kNatural = of_float(logarithm<std::log>), kToBase = rows<logarithm_to_base>(WrongType::is_null);
  return (call.size() == 1 ? kNatural : kToBase)(call);
}

/// RAND: a counter-based generator of numbers in [0, 1). Every block reserves its own range of the counter.
class Random final : public BoundExpr {
 public:
  Random() : BoundExpr(arrow::float64(), {}) {
    volatile_ = true;
    std::random_device device;
    seed_ = uint64_t{device()} << 32 | device();
  }

 private:
  ArrayPtr compute(const Block& block) const override {
    FixedWriter<double> out(type(), block.rows.count);
    uint64_t first = drawn_.fetch_add(block.rows.count);
    for (int64_t row = 0; row < block.rows.count; ++row) {
      uint64_t bits = (seed_ + (first + row) * 2685821657736338717u) * 6364136223846793005u + 1442695040888963407u;
      bits = (bits ^ bits >> 33) * 18397679294719823053u;
      out[row] = static_cast<double>((bits ^ bits >> 33) >> 11) * 0x1p-53;
    }
    return out.finish();
  }

  uint64_t seed_;
  mutable std::atomic<uint64_t> drawn_ = 0;
};

/// Gives each row its least or greatest argument. NULLs are skipped, and NaN wins only if there is nothing else.
template <class T, class Beats>
ArrayPtr extremes(const Arguments& arguments) {
  std::vector<Cells<optional<T>>> columns;
  for (const ArrayPtr& array : arguments.arrays) columns.emplace_back(*array);
  ResultWriter<optional<T>> writer(arguments);
  for (int64_t row = 0; row < arguments.rows; ++row) {
    optional<T> best;
    for (const auto& cells : columns)
      if (optional<T> value = cells[row]; value && (!best || *best != *best || Beats()(*value, *best))) best = value;
    writer.add(row, best);
  }
  return writer.out.finish();
}

/// Compares the numbers among the arguments or, if there are none, the texts and dates.
template <class Beats>
BoundPtr bind_extreme(FunctionCall& call) {
  std::vector<BoundPtr> numbers, others;
  for (const BoundPtr& argument : call.arguments()) {
    if (is_number(argument->kind())) numbers.push_back(convert(argument, arrow::float64()));
    if (argument->kind() == Kind::text || is_temporal(argument->kind())) others.push_back(argument);
  }
  if (!numbers.empty() || others.empty())
    return make_call(arrow::float64(), std::move(numbers), extremes<double, Beats>);
  TypePtr type = common_type(others);
  for (BoundPtr& other : others) other = convert(std::move(other), type);
  if (kind_of(*type) == Kind::text) return make_call(type, std::move(others), extremes<Text, Beats>);
  return make_call(type, std::move(others),
                   kind_of(*type) == Kind::date ? extremes<int32_t, Beats> : extremes<int64_t, Beats>);
}

}  // namespace

FunctionFamily number_functions() {
  constexpr Text kOne = "{} requires 1 argument", kSome = "{} requires at least 1 argument";
  constexpr Text kNumeric = "{} requires numeric argument";
  // clang-format off
  return {
      {{"E"}, 0, kAnyNumber, "", "", constant(std::numbers::e)},
      {{"PI"}, 0, kAnyNumber, "", "", constant(std::numbers::pi)},
      {{"ABS"}, 1, 1, "ABS requires exactly 1 argument", kNumeric,
       by_type(rows<absolute>(), rows([](double x) { return std::abs(x); }))},
      {{"CEIL", "CEILING"}, 1, 1, kOne, kNumeric, by_type(same_integer, rows([](double x) { return std::ceil(x); }))},
      {{"FLOOR"}, 1, 1, kOne, kNumeric, by_type(same_integer, rows([](double x) { return std::floor(x); }))},
      {{"ROUND"}, 1, 2, "ROUND requires 1-2 arguments", kNumeric, rounding<Rounding::nearest>()},
      {{"TRUNC", "TRUNCATE"}, 1, 2, "TRUNCATE requires 1-2 arguments", "TRUNCATE requires numeric",
       rounding<Rounding::towards_zero>()},
      {{"SQRT"}, 1, 1, kOne, kNumeric,
       by_type(rows([](int64_t x) -> int64_t { return x < 0 ? 0 : std::sqrt(x); }), of_float(std::sqrt))},
      {{"POW", "POWER"}, 2, 2, "POWER requires 2 arguments", "",
       rows([](double x, double y) { return std::pow(x, y); }, WrongType::is_null)},
      {{"MOD"}, 2, 2, "MOD requires 2 arguments", "MOD requires integer arguments", rows<remainder_of>()},
      {{"LOG"}, 1, 2, "LOG requires 1 or 2 arguments", "", bind_log},
      {{"LN"}, 1, kAnyNumber, kSome, "", of_float(logarithm<std::log>)},
      {{"LOG2"}, 1, kAnyNumber, kSome, "", of_float(logarithm<std::log2>)},
      {{"LOG10"}, 1, kAnyNumber, kSome, "", of_float(logarithm<std::log10>)},
      {{"EXP"}, 1, kAnyNumber, kSome, "", of_float(std::exp)},
      {{"SIN"}, 1, kAnyNumber, kSome, "", of_float(std::sin)},
      {{"COS"}, 1, kAnyNumber, kSome, "", of_float(std::cos)},
      {{"TAN"}, 1, kAnyNumber, kSome, "", of_float(std::tan)},
      {{"ASIN"}, 1, kAnyNumber, kSome, "", of_float(std::asin)},
      {{"ACOS"}, 1, kAnyNumber, kSome, "", of_float(std::acos)},
      {{"ATAN"}, 1, kAnyNumber, kSome, "", of_float(std::atan)},
      {{"SIGN"}, 1, 1, kOne, "", rows([](double x) -> int64_t { return (x > 0) - (x < 0); }, WrongType::is_null)},
      {{"RAND", "RANDOM"}, 0, kAnyNumber, "", "", [](FunctionCall&) { return std::make_shared<Random>(); }},
      {{"LEAST"}, 1, kAnyNumber, kSome, "", bind_extreme<std::less<>>},
      {{"GREATEST"}, 1, kAnyNumber, kSome, "", bind_extreme<std::greater<>>},
  };
  // clang-format on
}

}  // namespace quorvane
