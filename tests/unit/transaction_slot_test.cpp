#include "txn/transaction_slot.h"

#include <doctest/doctest.h>

#include <thread>

#include "data/storage_error.h"

namespace quorvane {
namespace {

void run_nothing(TransactionSlot& slot) {
  slot.run([](Transaction*) {});
}

uint64_t begin_and_idle(TransactionSlot& slot) {
  uint64_t id = slot.begin(false);
  std::this_thread::sleep_for(std::chrono::milliseconds(1));
  return id;
}

TEST_CASE("an idle transaction ends at its next statement, and none runs in its place") {
  TransactionSlot slot(std::chrono::seconds(0));
  uint64_t id = begin_and_idle(slot);
  CHECK_THROWS_WITH(run_nothing(slot), concat("Transaction ", id, " timed out (idle > 0s)").c_str());
  CHECK_THROWS_WITH(run_nothing(slot), concat("Transaction ", id, " not found").c_str());
  CHECK(slot.roll_back());
  CHECK_NOTHROW(run_nothing(slot));
}

TEST_CASE("only a writing BEGIN ends the idle transactions of others") {
  TransactionSlot idle(std::chrono::seconds(0)), other;
  CallContext context;
  begin_and_idle(idle);
  other.begin(true);
  CHECK(idle.commit(context) == 0);

  begin_and_idle(idle);
  other.begin(false);
  CHECK_THROWS_WITH_AS(idle.commit(context), doctest::Contains("commit_outcome=unknown"), CommitError);
  CHECK(!idle.id());
}

}  // namespace
}  // namespace quorvane
