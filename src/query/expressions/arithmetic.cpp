#include "query/expressions/arithmetic.h"

#include <bit>
#include <functional>

#include "base/assert.h"
#include "base/error.h"
#include "query/ast/print.h"
#include "query/expressions/casts.h"
#include "query/expressions/number_loops.h"
#include "query/expressions/row_kernel.h"

namespace quorvane {
namespace {

using sql::BinaryOperator;

// Each operator has two forms for integers. `exact` returns true on overflow or division by zero. `quick` is
// branch-free, so that its loop vectorizes, and returns a nonzero value if its result may be wrong.

struct Add {
  static constexpr char kSign = '+';
  static bool exact(int64_t a, int64_t b, int64_t& out) { return __builtin_add_overflow(a, b, &out); }
  static uint64_t quick(int64_t a, int64_t b, int64_t& out) {
    out = static_cast<uint64_t>(a) + static_cast<uint64_t>(b);
    return static_cast<uint64_t>((a ^ out) & (b ^ out)) >> 63;
  }
};

struct Subtract {
  static constexpr char kSign = '-';
  static bool exact(int64_t a, int64_t b, int64_t& out) { return __builtin_sub_overflow(a, b, &out); }
  static uint64_t quick(int64_t a, int64_t b, int64_t& out) {
    out = static_cast<uint64_t>(a) - static_cast<uint64_t>(b);
    return static_cast<uint64_t>((a ^ b) & (a ^ out)) >> 63;
  }
};

struct Multiply {
  static constexpr char kSign = '*';
  static bool exact(int64_t a, int64_t b, int64_t& out) { return __builtin_mul_overflow(a, b, &out); }

  /// The product cannot overflow if both factors fit in 32 bits.
  static uint64_t quick(int64_t a, int64_t b, int64_t& out) {
    constexpr uint64_t kHalf = uint64_t{1} << 31;
    out = static_cast<uint64_t>(a) * static_cast<uint64_t>(b);
    return ((a + kHalf) | (b + kHalf)) >> 32;
  }
};

struct Divide {
  static constexpr char kSign = '/';
  static bool exact(int64_t a, int64_t b, int64_t& out) {
    if (b == 0 || (b == -1 && a == INT64_MIN)) return true;
    out = a / b;
    return false;
  }

  /// Divides as doubles, which is exact below 2^52. The low bits of the double 2^52 + n are the integer n.
  static uint64_t quick(int64_t a, int64_t b, int64_t& out) {
    constexpr auto kBase = std::bit_cast<uint64_t>(0x1p52);
    auto with_sign = [](uint64_t magnitude, int64_t sign) { return sign < 0 ? -magnitude : magnitude; };
    uint64_t dividend = with_sign(a, a), divisor = with_sign(b, b);
    double quotient =
        (std::bit_cast<double>(kBase | dividend) - 0x1p52) / (std::bit_cast<double>(kBase | divisor) - 0x1p52);
    double rounded = quotient + 0x1p52;
    out = with_sign(std::bit_cast<uint64_t>(rounded) - kBase - (rounded - 0x1p52 > quotient), a ^ b);
    return (dividend | divisor | (divisor - 1)) >> 52;
  }
};

/// Throws for the first row that has no result and isn't NULL.
template <class Operator>
void compute_exactly(const Arguments& arguments, const Bitmap& valid, int64_t* out) {
  const Cells<int64_t> left(arguments[0]), right(arguments[1]);
  for (int64_t row = 0; row < arguments.rows; ++row) {
    if (!Operator::exact(left[row], right[row], out[row]) || (valid && !get_bit(valid.words(), row))) continue;
    if (right[row] == 0) throw Error{ErrorKind::invalid_data, "Divide by zero error"};
    refuse_overflow(concat(left[row], ' ', Operator::kSign, ' ', right[row]));
  }
}

template <class Operator>
ArrayPtr on_integers(const Arguments& arguments) {
  FixedWriter<int64_t> writer(arguments.result_type, arguments.rows);
  Bitmap valid = valid_in_all(arguments);
  bool doubtful = with_two_arguments<int64_t>(arguments, [&, out = writer.data()](auto left, auto right) {
    return combine_rows(arguments.rows, left, right, out,
                        [](int64_t a, int64_t b, int64_t& result) { return Operator::quick(a, b, result); });
  });
  if (doubtful) compute_exactly<Operator>(arguments, valid, writer.data());
  return writer.finish(valid.buffer());
}

template <class Operator>
ArrayPtr on_floats(const Arguments& arguments) {
  FixedWriter<double> writer(arguments.result_type, arguments.rows);
  with_two_arguments<double>(arguments, [&, out = writer.data()](auto left, auto right) {
    combine_rows(arguments.rows, left, right, out, [](double a, double b, double& result) {
      result = Operator()(a, b);
      return 0;
    });
  });
  return writer.finish(valid_in_all(arguments).buffer());
}

struct Operation {
  std::string_view verb;
  ArrayPtr (*of_integers)(const Arguments&);
  ArrayPtr (*of_floats)(const Arguments&);
};

const Operation& operation_of(BinaryOperator op) {
  static constexpr Operation kOperations[] = {
      {"add", on_integers<Add>, on_floats<std::plus<>>},
      {"subtract", on_integers<Subtract>, on_floats<std::minus<>>},
      {"multiply", on_integers<Multiply>, on_floats<std::multiplies<>>},
      {"divide", on_integers<Divide>, on_floats<std::divides<>>},
  };
  if (op == BinaryOperator::Mod)
    throw Error{ErrorKind::invalid_input, "Unsupported arithmetic operator: ", sql::debug_text(op)};
  return kOperations[int(op) - int(BinaryOperator::Add)];
}

[[gnu::noinline]] ArrayPtr step(BinaryOperator op, const ArrayPtr& left, const ArrayPtr& right, CallContext& context) {
  if (left->type_id() == arrow::Type::INT64 && right->type_id() == arrow::Type::INT64)
    return operation_of(op).of_integers(Arguments({left, right}, arrow::int64(), context));
  const TypePtr& type = arrow::float64();
  return operation_of(op).of_floats(Arguments({convert(left, type), convert(right, type)}, type, context));
}

class Arithmetic final : public BoundExpr {
 public:
  Arithmetic(TypePtr type, std::vector<BoundPtr> operands, std::vector<BinaryOperator> operators)
      : BoundExpr(std::move(type), std::move(operands)), operators_(std::move(operators)) {}

 private:
  ArrayPtr compute(const Block& block) const override {
    ArrayPtr result = operands()[0]->values_or_one(block);
    for (size_t i = 0; i < operators_.size(); ++i) {
      if (i % 1024 == 1023) block.context.check_cancelled();
      result = step(operators_[i], result, operands()[i + 1]->values_or_one(block), block.context);
    }
    return result;
  }

  std::vector<BinaryOperator> operators_;
};

bool is_operand(const BoundPtr& operand) { return is_number(operand->kind()) || operand->kind() == Kind::null; }

}  // namespace

BoundPtr make_arithmetic(std::vector<BoundPtr> operands, std::vector<BinaryOperator> operators) {
  QV_ASSERT(operands.size() == operators.size() + 1);
  for (size_t i = 0; i < operators.size(); ++i) {
    std::string_view verb = operation_of(operators[i]).verb;
    if (!is_operand(operands[i]) || !is_operand(operands[i + 1]))
      throw Error{ErrorKind::invalid_data, "Cannot ", verb, " non-numeric types"};
  }
  TypePtr type = common_type(operands);
  return fold_constants(std::make_shared<Arithmetic>(std::move(type), std::move(operands), std::move(operators)));
}

BoundPtr make_negation(BoundPtr operand) {
  if (!is_operand(operand)) throw Error{ErrorKind::unsupported, "Unary minus only supported for numeric types"};
  Kernel kernel = operand->kind() == Kind::floating
                      ? row_kernel([](double number) { return -number; })
                      : row_kernel([](int64_t number) -> int64_t { return -static_cast<uint64_t>(number); });
  return make_call(operand->type(), {operand}, std::move(kernel));
}

void refuse_overflow(std::string_view operation) {
  throw Error{ErrorKind::invalid_data, "Arithmetic overflow: Overflow happened on: ", operation};
}

}  // namespace quorvane
