#include "base/radix_sort.h"

#include <algorithm>
#include <array>
#include <bit>
#include <numeric>
#include <vector>

#include "base/numbers.h"
#include "base/parallel.h"

namespace quorvane {
namespace {

constexpr size_t kFewWords = 24;
constexpr size_t kWordsPerTask = 65536;
constexpr int kWidestDigit = 11;

/// A histogram of one digit, which a prefix sum then turns into the output position of each bucket.
using Places = std::array<uint32_t, 1 << kWidestDigit>;

struct Digit {
  int shift;
  int bits;

  size_t values() const { return size_t{1} << bits; }
  size_t of(uint64_t word) const { return word >> shift & (values() - 1); }
};

void count(std::span<const uint64_t> words, Digit digit, Places& counts) {
  std::fill_n(counts.begin(), digit.values(), 0);
  for (uint64_t word : words) ++counts[digit.of(word)];
}

void scatter(std::span<const uint64_t> words, Digit digit, Places& places, uint64_t* out) {
  for (uint64_t word : words) out[places[digit.of(word)]++] = word;
}

[[gnu::noinline]] void order_by_digit(std::span<const uint64_t> words, Digit digit, uint64_t* out) {
  Places places;
  count(words, digit, places);
  std::exclusive_scan(places.begin(), places.begin() + digit.values(), places.begin(), 0u);
  scatter(words, digit, places, out);
}

void insertion_sort(std::span<uint64_t> words) {
  for (size_t i = 1; i < words.size(); ++i) {
    const uint64_t word = words[i];
    size_t place = i;
    for (; place > 0 && words[place - 1] > word; --place) words[place] = words[place - 1];
    words[place] = word;
  }
}

/// Sorts by the two highest digits with two branch-free LSD passes. The digits are wide enough that few words remain
/// tied; those are sorted recursively.
void sort_in_cache(std::span<uint64_t> words, uint64_t* spare, int low_bit, int high_bit, CallContext& context) {
  const int bits = std::min({2 * kWidestDigit, int(std::bit_width(words.size())) + 6, high_bit - low_bit});
  const int shift = high_bit - bits;
  order_by_digit(words, {shift, bits / 2}, spare);
  order_by_digit({spare, words.size()}, {shift + bits / 2, bits - bits / 2}, words.data());
  if (shift == low_bit) return;
  for_each_equal_run(words, shift, [&](size_t begin, size_t end) {
    radix_sort(words.subspan(begin, end - begin), spare, low_bit, shift, context);
  });
}

/// One parallel MSD pass: partitions the words by their highest digit, then sorts each bucket on its own.
void sort_in_buckets(std::span<uint64_t> words, uint64_t* spare, int low_bit, int high_bit, CallContext& context) {
  const int bits = std::min(kWidestDigit, high_bit - low_bit);
  const Digit digit{high_bit - bits, bits};
  std::vector<Places> places(divide_up(words.size(), kWordsPerTask));
  auto slice = [&](size_t task) {
    return words.subspan(task * kWordsPerTask, std::min(kWordsPerTask, words.size() - task * kWordsPerTask));
  };
  parallel_for(context, places.size(), [&](size_t task) { count(slice(task), digit, places[task]); });

  std::vector<uint32_t> starts{0};
  for (size_t bucket = 0; bucket < digit.values(); ++bucket) {
    uint32_t next = starts.back();
    for (Places& of_task : places) next += std::exchange(of_task[bucket], next);
    if (next > starts.back()) starts.push_back(next);
  }
  parallel_for(context, places.size(), [&](size_t task) { scatter(slice(task), digit, places[task], spare); });

  parallel_for(context, starts.size() - 1, [&](size_t i) {
    std::span<uint64_t> bucket = words.subspan(starts[i], starts[i + 1] - starts[i]);
    std::copy_n(spare + starts[i], bucket.size(), bucket.begin());
    radix_sort(bucket, spare + starts[i], low_bit, digit.shift, context);
  });
}

}  // namespace

void radix_sort(std::span<uint64_t> words, uint64_t* spare, int low_bit, int high_bit, CallContext& context) {
  if (low_bit == high_bit) return;
  if (words.size() <= kFewWords) return insertion_sort(words);
  if (std::ranges::is_sorted(words)) return;
  if (words.size() <= 2 * kWordsPerTask) return sort_in_cache(words, spare, low_bit, high_bit, context);
  sort_in_buckets(words, spare, low_bit, high_bit, context);
}

}  // namespace quorvane
