#include "fts/analyzer.h"
#include "fts/catch_up.h"
#include "fts/manager.h"
#include "fts/unicode.h"
#include "probe.h"

namespace quorvane::python {
namespace {

std::pair<std::vector<std::string>, std::vector<uint32_t>> analyze(std::string_view text) {
  fts::AnalyzedText analyzed = fts::analyze_query_text(text);
  return {std::move(analyzed.terms), std::move(analyzed.token_refs)};
}

void check_index_file(const Bytes& file) {
  CallContext context;
  fts::open_mapped_snapshot(fts::SharedBytes::in_memory(file.bytes), "t.afts", std::nullopt, context);
}

struct TextIndex {
  fts::FtsEnginePtr engine() const { return fts::get_or_open_fts_engine(table.table()); }

  TableRef table;
};

std::unique_ptr<TextIndex> open_index(const Path& directory, const std::string& table) {
  return std::make_unique<TextIndex>(TextIndex{{Database::open(directory), table}});
}

void add(TextIndex& index, fts::DocId id, const std::string& text) {
  CallContext context;
  const std::vector<std::string> texts{text};
  index.engine()->fts_index_documents(fts::analyze_columns({&id, 1}, {&texts, 1}, context), context);
}

template <auto step>
void run(TextIndex& index) {
  CallContext context;
  without_gil([&] { (*index.engine().*step)(context); });
}

bool is_idle(TextIndex& index) { return index.engine()->is_idle(); }

uint64_t search_count(TextIndex& index) { return index.engine()->search_count(); }

const Functions kFunctions{
    function<fts::word_segments>("word_segments(text)"),
    function<analyze>("analyze_text(text)", "Returns the terms and the token references."),
    function<check_index_file>("check_index_file(bytes)",
                               "Raises the error for which a full-text index file is moved aside."),
};

const Class<TextIndex> kTextIndex{function<open_index>("TextIndex(directory, table)"),
                                  {
                                      method<add>("add(id, text)"),
                                      method<run<&fts::FtsEngine::flush_fts_engine>>("flush()"),
                                      method<run<&fts::FtsEngine::compact>>("compact()"),
                                      method<is_idle>("is_idle()"),
                                      method<search_count>("search_count()"),
                                  }};

}  // namespace
}  // namespace quorvane::python
