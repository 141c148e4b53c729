#include <doctest/doctest.h>

#include <cmath>
#include <thread>

#include "base/bounded_cache.h"
#include "base/bytes.h"
#include "base/error.h"
#include "base/fault.h"
#include "base/file.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "base/siphash.h"
#include "scratch_directory.h"

namespace quorvane {
namespace {

using namespace std::chrono_literals;

// The values are those of hash() in CPython 3.11 under PYTHONHASHSEED=0.
TEST_CASE("SipHash-1-3 agrees with another implementation") {
  CHECK(siphash13("1234567") == 0xa33d651594fdae81);
  CHECK(siphash13("12345678") == 0x3489982430560a87);
  CHECK(siphash13("the quick brown fox \xff") == 0xa3509ed59c995c7d);
  CHECK(siphash13(std::string(300, 'x')) == 0x2f58903130dc04e4);
}

TEST_CASE("a reader refuses every length that passes the end") {
  ByteWriter writer;
  writer.write<uint16_t>(0x0201);
  writer.sized_bytes<uint8_t>("xyz");
  CHECK(std::string(writer.view()) == "\x01\x02\x03xyz");
  CHECK_THROWS_AS(writer.sized_bytes<uint8_t>(std::string(256, 'x')), Error);

  for (size_t size = 0; size < 6; ++size) {
    ByteReader reader(writer.view().substr(0, size), "cut");
    CHECK_THROWS_WITH((reader.read<uint16_t>(), reader.sized_bytes<uint8_t>()), "cut");
  }
  CHECK_THROWS_WITH(ByteReader(writer.view(), "cut").bytes(uint64_t{1} << 62, 4), "cut");
}

TEST_CASE("only whole texts are numbers") {
  CHECK(parse_number<int64_t>("+5") == 5);
  CHECK(parse_number<int64_t>("-9223372036854775808") == INT64_MIN);
  for (std::string text : {"", "+", "+-5", " 5", "5 ", "5.0", "9223372036854775808"}) {
    CHECK_MESSAGE(!parse_number<int64_t>(text), text);
  }
  CHECK(parse_number<double>("-1e999") == -INFINITY);
  CHECK(parse_number<double>("1e-999") == 0.0);
  CHECK(parse_number<float>("1e39") == INFINITY);
  for (std::string text : {"", ".", "1e", "0x10", "nan(1)"}) CHECK_MESSAGE(!parse_number<double>(text), text);
}

TEST_CASE("floats saturate at the ends of an integer type") {
  CHECK(saturate<int64_t>(9223372036854775808.0) == INT64_MAX);
  CHECK(saturate<int64_t>(-INFINITY) == INT64_MIN);
  CHECK(saturate<int64_t>(NAN) == 0);
  CHECK(saturate<int64_t>(-2.9) == -2);
  CHECK(saturate<uint8_t>(-1.0) == 0);
}

TEST_CASE("trimming knows Unicode white space") { CHECK(std::string(trim("\u00A0\t à b\u3000\n")) == "à b"); }

TEST_CASE("the cache forgets what was used longest ago") {
  BoundedCache<std::string, int> cache(10);
  cache.put("a", 1, 4);
  cache.put("b", 2, 4);
  cache.find("a");
  cache.put("c", 3, 4);
  cache.put("huge", 4, 11);
  CHECK((cache.find("a") && !cache.find("b") && cache.find("c") && !cache.find("huge")));
}

TEST_CASE("a loop throws the first error in input order, unless it was cancelled") {
  CallContext context;
  bool cancel = false;
  auto task = [&](size_t i) {
    if (i == 3) std::this_thread::sleep_for(20ms);
    if (i == 3 && cancel) context.cancelled = true;
    if (i >= 3) throw Error{ErrorKind::other, i};
  };
  CHECK_THROWS_WITH(parallel_for(context, 100, task), "3");
  cancel = true;
  CHECK_THROWS_WITH(parallel_for(context, 100, task), "query cancelled");
}

TEST_CASE("a budget may be reached but not passed, and gets back what was taken") {
  QueryMemoryBudget budget{.limit = 100};
  {
    MemoryCharge charge(budget);
    charge.add(100);
    CHECK_THROWS_AS(charge.add(1), Error);
    CHECK_THROWS_AS(charge.add(UINT64_MAX), Error);
    MemoryCharge moved = std::move(charge);
  }
  CHECK(budget.used.load() == 0);
}

TEST_CASE("a replaced file is the old or the new one, whichever step fails") {
  ScratchDirectory directory;
  Path path = directory.path / "small";
  for (uint64_t skip = 0;; ++skip) {
    replace_file(path, "old", Sync::no);
    arm_fault(FaultSite::file_change, skip, Fault::half);
    bool failed = false;
    try {
      replace_file(path, "new bytes", Sync::yes);
    } catch (const Error&) {
      failed = true;
    }
    CHECK(disarm_fault() == failed);
    CHECK((read_file(path) == "new bytes" || (failed && read_file(path) == "old")));
    CHECK(list_directory(directory.path).size() == 1);
    if (!failed) break;
  }
}

TEST_CASE("a lock shuts out other files until it is dropped") {
  ScratchDirectory directory;
  File first(directory.path / "lock", File::Mode::create), second(directory.path / "lock", File::Mode::write);
  CallContext context{.lock_deadline = Deadline::clock::now() + 5ms};
  {
    FileLock held(first, LockMode::exclusive, context);
    CHECK_THROWS_WITH(FileLock(second, LockMode::shared, context), doctest::Contains("Database is locked (waited "));
  }
  CHECK(second.try_lock(LockMode::exclusive));
}

}  // namespace
}  // namespace quorvane
