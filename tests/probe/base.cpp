// Numbers as text, the fault switch and the pool.

#include <arrow/array.h>
#include <arrow/builder.h>

#include <algorithm>
#include <set>
#include <thread>

#include "base/fault.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "probe.h"

namespace quorvane::python {
namespace {

ArrayPtr numbers_to_text(const ArrayPtr& numbers) {
  if (numbers->type_id() != arrow::Type::DOUBLE) throw Exception{PyExc_TypeError, "expected an array of float64"};
  arrow::StringBuilder texts;
  char text[kMaxNumberText];
  for (std::optional<double> number : static_cast<const arrow::DoubleArray&>(*numbers)) {
    check(number ? texts.Append(std::string_view(text, write_number(text, *number))) : texts.AppendNull());
  }
  return take(texts.Finish());
}

void arm(uint64_t skip, std::string_view fault, std::string_view site) {
  arm_fault(by_name<FaultSite>(site, std::array{"file_change", "memory_charge", "cancel_check"}), skip,
            by_name<Fault>(fault, std::array{"none", "fail", "half", "exit", "half_then_exit"}));
}

size_t busy_workers() {
  CallContext context;
  std::vector<size_t> workers = map_ordered(context, 50 * worker_count(), [](size_t) {
    std::this_thread::sleep_for(std::chrono::milliseconds(4));
    return current_worker();
  });
  return std::set(workers.begin(), workers.end()).size();
}

const Functions kFunctions{
    function<numbers_to_text>("numbers_to_text(numbers)", "Writes an array of float64 as text."),
    function<arm>(
        "arm_fault(skip, fault='fail', site='file_change')",
        "Lets `skip` passes of the site succeed and the next go wrong. A process that it ends exits with 77."),
    function<disarm_fault>("disarm_fault()", "Disarms the switch and tells whether the fault had struck."),
    function<limit_workers>("limit_workers(workers)", "Lets at most so many threads work on a loop, or all for 0."),
    function<busy_workers>("busy_workers()", "Runs a slow loop and counts the threads that took part."),
};

}  // namespace
}  // namespace quorvane::python
