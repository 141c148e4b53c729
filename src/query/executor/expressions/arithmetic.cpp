#include "query/executor/expressions/arithmetic.h"

#include "base/error.h"
#include "query/executor/expressions/casts.h"
#include "query/executor/expressions/row_kernel.h"
#include "query/tree/print.h"

namespace quorvane {
namespace {

using sql::BinaryOperator;

// Each operator writes its result and returns something other than 0 if that result is wrong. The forms
// for + and - are ones that vector instructions can do.

struct Add {
  static constexpr char kSign = '+';
  static uint64_t apply(double a, double b, double& out) { return out = a + b, 0; }
  static uint64_t apply(int64_t a, int64_t b, int64_t& out) {
    out = static_cast<uint64_t>(a) + static_cast<uint64_t>(b);
    return static_cast<uint64_t>((a ^ out) & (b ^ out)) >> 63;
  }
};

struct Subtract {
  static constexpr char kSign = '-';
  static uint64_t apply(double a, double b, double& out) { return out = a - b, 0; }
  static uint64_t apply(int64_t a, int64_t b, int64_t& out) {
    out = static_cast<uint64_t>(a) - static_cast<uint64_t>(b);
    return static_cast<uint64_t>((a ^ b) & (a ^ out)) >> 63;
  }
};

struct Multiply {
  static constexpr char kSign = '*';
  static uint64_t apply(double a, double b, double& out) { return out = a * b, 0; }
  static uint64_t apply(int64_t a, int64_t b, int64_t& out) { return __builtin_mul_overflow(a, b, &out); }
};

struct Divide {
  static constexpr char kSign = '/';
  static uint64_t apply(double a, double b, double& out) { return out = a / b, 0; }
  static uint64_t apply(int64_t a, int64_t b, int64_t& out) {
    // Small integers divide exactly as doubles, which is faster.
    constexpr int64_t kExact = int64_t{1} << 53;
    if (b == 0 || (b == -1 && a == INT64_MIN)) return out = 0, 1;
    out = a > -kExact && a < kExact ? static_cast<int64_t>(static_cast<double>(a) / static_cast<double>(b)) : a / b;
    return 0;
  }
};

template <class Operator, class T>
QUORVANE_HOT_LOOP __attribute__((flatten)) bool apply_to_all(auto left, auto right, int64_t count, T* __restrict out) {
  uint64_t wrong = 0;
  for (int64_t i = 0; i < count; ++i) wrong |= Operator::apply(left[i], right[i], out[i]);
  return !wrong;
}

/// Throws for the first wrong result, if one is in a row that isn't NULL.
template <class Operator>
void find_wrong_row(const Arguments& arguments, const Bitmap& valid) {
  const Cells<int64_t> left(arguments[0]), right(arguments[1]);
  for (int64_t row = 0, result; row < arguments.rows; ++row) {
    if ((valid && !get_bit(valid.words(), row)) || !Operator::apply(left[row], right[row], result)) continue;
    if (right[row] == 0) throw Error{ErrorKind::invalid_data, "Divide by zero error"};
    refuse_overflow(concat(left[row], ' ', Operator::kSign, ' ', right[row]));
  }
}

template <class Operator, class T>
ArrayPtr operate(const Arguments& arguments) {
  FixedWriter<T> out(arguments.result_type, arguments.rows);
  Bitmap valid = valid_in_all(arguments);
  bool all_right = with_two_arguments<T>(arguments, [&](auto left, auto right) {
    return apply_to_all<Operator>(left, right, arguments.rows, out.data());
  });
  if (!all_right) find_wrong_row<Operator>(arguments, valid);
  return out.finish(valid.buffer());
}

struct Operation {
  std::string_view verb;
  ArrayPtr (*on_integers)(const Arguments&);
  ArrayPtr (*on_floats)(const Arguments&);
};

const Operation& operation_of(BinaryOperator op) {
  static constexpr Operation kOperations[] = {
      {"add", operate<Add, int64_t>, operate<Add, double>},
      {"subtract", operate<Subtract, int64_t>, operate<Subtract, double>},
      {"multiply", operate<Multiply, int64_t>, operate<Multiply, double>},
      {"divide", operate<Divide, int64_t>, operate<Divide, double>},
  };
  if (op == BinaryOperator::Mod)
    throw Error{ErrorKind::invalid_input, "Unsupported arithmetic operator: ", sql::debug_text(op)};
  return kOperations[int(op) - int(BinaryOperator::Add)];
}

[[gnu::noinline]] ArrayPtr step(BinaryOperator op, const ArrayPtr& left, const ArrayPtr& right, Work& work) {
  if (left->type_id() == arrow::Type::INT64 && right->type_id() == arrow::Type::INT64)
    return operation_of(op).on_integers(Arguments({left, right}, arrow::int64(), work));
  const TypePtr& type = arrow::float64();
  return operation_of(op).on_floats(Arguments({convert(left, type), convert(right, type)}, type, work));
}

class Arithmetic final : public BoundExpr {
 public:
  Arithmetic(TypePtr type, std::vector<BoundPtr> operands, std::vector<BinaryOperator> operators)
      : BoundExpr(std::move(type), std::move(operands)), operators_(std::move(operators)) {}

 private:
  ArrayPtr compute(const Block& block) const override {
    ArrayPtr result = operands()[0]->values_or_one(block);
    for (size_t i = 0; i < operators_.size(); ++i) {
      if (i % 1024 == 1023) block.work.check_cancelled();
      result = step(operators_[i], result, operands()[i + 1]->values_or_one(block), block.work);
    }
    return result;
  }

  std::vector<BinaryOperator> operators_;
};

bool is_operand(const BoundPtr& operand) { return is_number(operand->kind()) || operand->kind() == Kind::null; }

}  // namespace

BoundPtr make_arithmetic(std::vector<BoundPtr> operands, std::vector<BinaryOperator> operators) {
  for (size_t i = 0; i < operators.size(); ++i) {
    std::string_view verb = operation_of(operators[i]).verb;
    if (!is_operand(operands[i]) || !is_operand(operands[i + 1]))
      throw Error{ErrorKind::invalid_data, "Cannot ", verb, " non-numeric types"};
  }
  TypePtr type = common_type(operands);
  return folded(std::make_shared<Arithmetic>(std::move(type), std::move(operands), std::move(operators)));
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
