#include "query/session/statement_cache.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>
#include <string>

#include "base/bounded_cache.h"
#include "base/error.h"
#include "base/fork.h"
#include "query/parser/parse.h"

namespace quorvane {
namespace {

constexpr size_t kCacheBytes = 4 << 20;

/// A SqlText that owns its text.
struct CachedText {
  explicit CachedText(std::string_view borrowed) : text(borrowed), sql(text) {}

  /// Estimates the memory of the text, its tokens and its syntax trees.
  size_t bytes() const { return 1024 + 20 * text.size(); }

  std::string text;
  SqlText sql;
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

  std::shared_ptr<const CachedText> find(std::string_view text) {
    std::lock_guard lock(mutex_);
    auto* found = cache_.find(text);
    return found ? *found : nullptr;
  }

  void keep(const std::shared_ptr<const CachedText>& cached) {
    std::lock_guard lock(mutex_);
    cache_.put(cached->text, cached, cached->bytes());
  }

 private:
  std::array<std::atomic<size_t>, 4096> recent_hashes_{};
  std::mutex mutex_;                                                                      // Guards `cache_`.
  BoundedCache<std::string_view, std::shared_ptr<const CachedText>> cache_{kCacheBytes};  // Keys point into values.
};

}  // namespace

SqlText::SqlText(std::string_view text) : text_(text) {
  try {
    tokens_ = sql::tokenize_sql(text);
  } catch (const Error&) {
    return;  // The parser will report it.
  }
  signature_ = query_signature(text, tokens_);
}

const std::vector<sql::SqlStatement>& SqlText::statements() const {
  return statements_.get(
      [&] { return tokens_.empty() ? sql::parse_sql_statements(text_) : sql::parse_tokens(text_, tokens_); });
}

bool SqlText::has_values() const {
  return std::ranges::find(tokens_, sql::TokenKind::Values, &sql::Token::kind) != tokens_.end();
}

std::shared_ptr<const SqlText> sql_text(std::string_view text) {
  StatementCache& cache = StatementCache::of_process();
  if (!cache.seen_recently(text)) return std::make_shared<const SqlText>(text);
  std::shared_ptr<const CachedText> cached = cache.find(text);
  if (!cached) {
    cached = std::make_shared<const CachedText>(text);
    if (!cached->sql.has_values()) cache.keep(cached);
  }
  return {cached, &cached->sql};
}

StatementList parsed_statements(std::string_view text) {
  const std::shared_ptr<const SqlText> parsed = sql_text(text);
  return {parsed, &parsed->statements()};
}

}  // namespace quorvane
