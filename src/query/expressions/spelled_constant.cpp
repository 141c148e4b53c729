#include "query/expressions/spelled_constant.h"

namespace quorvane {
namespace {

class SpelledConstant final : public BoundExpr {
 public:
  SpelledConstant(BoundPtr value, std::string spelling)
      : BoundExpr(value->type(), {}), value_(std::move(value)), spelling_(std::move(spelling)) {}

  ArrayPtr constant() const override { return value_->constant(); }

  const std::string& spelling() const { return spelling_; }

 private:
  ArrayPtr compute(const Block&) const override { return constant(); }

  BoundPtr value_;
  std::string spelling_;
};

}  // namespace

BoundPtr make_spelled_constant(const Value& value, std::string spelling) {
  return std::make_shared<SpelledConstant>(make_constant(value), std::move(spelling));
}

BoundPtr as_spelled(BoundPtr expression) {
  const auto* spelled = dynamic_cast<const SpelledConstant*>(expression.get());
  return spelled ? make_constant(Value::string(spelled->spelling())) : expression;
}

}  // namespace quorvane
