#include "query/session/statement_cache.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>
#include <string>

#include "base/bounded_cache.h"
#include "base/fork.h"
#include "query/parser/parse.h"

namespace quorvane {
namespace {

constexpr size_t kCacheBytes = 4 << 20;

struct ParsedText {
  std::string text;
  std::vector<sql::SqlStatement> statements;

  /// Estimates the memory of the text and its syntax trees.
  size_t bytes() const { return 1024 + 16 * text.size(); }

  /// Tells whether the text contains rows to insert, which makes it unlikely to be repeated.
  bool has_values() const {
    return std::ranges::any_of(statements, [](const sql::SqlStatement& statement) {
      return statement.is<sql::Insert>() || statement.is<sql::InsertOnConflict>();
    });
  }
};

class StatementCache {
 public:
  static StatementCache& of_process() {
    // A forked child leaves the old one alone, since its mutex may be locked.
    static StatementCache* texts = (after_fork([] { texts = new StatementCache; }), new StatementCache);
    return *texts;
  }

  /// The admission filter: tells whether the text was probably seen recently. Most texts occur once, and are worth
  /// neither the lock nor the space.
  bool seen_recently(std::string_view text) {
    const size_t hash = std::hash<std::string_view>{}(text);
    return recent_hashes_[hash % recent_hashes_.size()].exchange(hash, std::memory_order_relaxed) == hash;
  }

  std::shared_ptr<const ParsedText> find(std::string_view text) {
    std::lock_guard lock(mutex_);
    auto* found = cache_.find(text);
    return found ? *found : nullptr;
  }

  void keep(const std::shared_ptr<const ParsedText>& parsed) {
    std::lock_guard lock(mutex_);
    cache_.put(parsed->text, parsed, parsed->bytes());
  }

 private:
  std::array<std::atomic<size_t>, 4096> recent_hashes_{};
  std::mutex mutex_;                                                                      // Guards `cache_`.
  BoundedCache<std::string_view, std::shared_ptr<const ParsedText>> cache_{kCacheBytes};  // Keys point into values.
};

}  // namespace

StatementList parsed_statements(std::string_view text) {
  StatementCache& texts = StatementCache::of_process();
  const bool seen_recently = texts.seen_recently(text);
  auto parsed = seen_recently ? texts.find(text) : nullptr;
  if (!parsed) {
    auto fresh = std::make_shared<ParsedText>();
    fresh->statements = sql::parse_sql_statements(text);
    if (seen_recently && !fresh->has_values()) {
      fresh->text = text;
      texts.keep(fresh);
    }
    parsed = std::move(fresh);
  }
  return {parsed, &parsed->statements};
}

}  // namespace quorvane
