#include "server/postgres/connection.h"

#include <arrow/record_batch.h>
#include <unistd.h>

#include <algorithm>

#include "base/fork.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "server/postgres/catalog_tables.h"
#include "server/postgres/parameters.h"
#include "server/postgres/rows.h"

namespace quorvane::postgres {
namespace {

constexpr Setting kParameterStatuses[] = {
    {"server_version", "15.0.0"}, {"server_encoding", "UTF8"}, {"client_encoding", "UTF8"},
    {"DateStyle", "ISO YMD"},     {"integer_datetimes", "on"}, {"standard_conforming_strings", "on"},
};

/// Encodes a result into the channel's output.
class RowSink final : public BatchSink {
 public:
  struct Options {
    bool describes = false;   // The simple protocol sends a RowDescription before the rows.
    bool holds_back = false;  // Nothing is sent, so that the caller can still take the rows back.
  };

  RowSink(Channel& channel, Formats formats, Options options)
      : channel_(channel), formats_(std::move(formats)), options_(options) {}

  void begin(const ArrowSchemaPtr& schema) override {
    if (options_.describes) channel_.write(row_description(*schema, formats_));
  }

  bool write(const BatchPtr& batch) override {
    const RowEncoder encoder(*batch, formats_);
    const int64_t rows = batch->num_rows();
    for (int64_t first = 0; first < rows; first += kRoundRows) {
      // One thread writes numbers as text more slowly than a client reads them.
      auto encode = [&](size_t task) {
        const int64_t start = first + task * kTaskRows;
        return encoder.encode(start, std::min(start + kTaskRows, rows));
      };
      const size_t tasks = divide_up(std::min(kRoundRows, rows - first), kTaskRows);
      for (const std::string& encoded : map_ordered(context_, tasks, encode))
        if (!send(encoded)) return false;
    }
    return true;
  }

 private:
  static constexpr int64_t kTaskRows = 2048;
  static constexpr int64_t kRoundRows = 8 * kTaskRows;

  bool send(std::string_view encoded) {
    channel_.output() += encoded;
    if (options_.holds_back || !channel_.is_output_full()) return true;
    const EnginePause waiting_for_client;
    return channel_.flush();
  }

  CallContext context_;
  Channel& channel_;
  const Formats formats_;
  const Options options_;
};

class DiscardingSink final : public BatchSink {
  void begin(const ArrowSchemaPtr&) override {}
  bool write(const BatchPtr&) override { return true; }
};

template <class Map>
auto find_named(Map& map, std::string_view name, std::string_view what) {
  auto found = map.find(name);
  if (found == map.end()) throw Error{ErrorKind::not_found, what, " \"", name, "\" does not exist"};
  return found;
}

/// A message may quote the client's bytes or those of a damaged file, and drivers fail on what isn't UTF-8.
std::string as_utf8(std::string text) {
  if (!is_utf8(text))
    std::ranges::replace_if(
        text, [](char byte) { return byte & 0x80; }, '?');
  return text;
}

}  // namespace

void PgConnection::serve() {
  if (!start_up()) return;
  while (!is_terminated_) {
    const std::optional<FrontendMessage> message = channel_.read_message();
    if (!message) return;
    if (skips_until_sync_ && !std::holds_alternative<Sync>(*message) && !std::holds_alternative<Terminate>(*message))
      continue;
    try {
      std::visit([&](const auto& kind) { handle(kind); }, *message);
    } catch (const std::exception& error) {
      write_error(error);
      skips_until_sync_ = true;
    }
    // A Flush behind an error is skipped, so the error is sent at once.
    if (skips_until_sync_ || channel_.is_output_full()) channel_.flush();
  }
}

bool PgConnection::start_up() {
  while (const std::optional<StartupPacket> packet = channel_.read_startup_packet()) {
    if (std::holds_alternative<CancelRequest>(*packet)) break;
    if (const auto* startup = std::get_if<Startup>(&*packet)) {
      accept(*startup);
      return true;
    }
    channel_.output() += 'N';  // Declines encryption.
    channel_.flush();
  }
  return false;
}

void PgConnection::accept(const Startup& startup) {
  constexpr uint32_t kVersion3_0 = 3 << 16, kAuthenticationOk = 0, kNoSecretKey = 0;
  if (startup.minor_version > 0 || !startup.protocol_options.empty()) {
    BackendMessage negotiation(Backend::negotiate_protocol_version);
    negotiation.int32(kVersion3_0).int32(startup.protocol_options.size());
    for (std::string_view unknown : startup.protocol_options) negotiation.string(unknown);
    channel_.write(negotiation);
  }
  channel_.write(BackendMessage(Backend::authentication).int32(kAuthenticationOk));
  for (const auto& [name, value] : kParameterStatuses)
    channel_.write(BackendMessage(Backend::parameter_status).string(name).string(value));
  channel_.write(BackendMessage(Backend::backend_key_data).int32(getpid()).int32(kNoSecretKey));
  report_ready();
}

// The simple protocol

void PgConnection::handle(const Query& query) {
  const size_t start_of_answers = channel_.output().size();
  bool holds_back = false;
  try {
    const std::vector<ScannedStatement> statements = scan_statements(query.text);
    holds_back = statements.size() > 1;
    run_simple_statements(statements);
  } catch (const std::exception& error) {
    if (holds_back) channel_.output().resize(start_of_answers);
    write_error(error);
  }
  report_ready();
}

void PgConnection::run_simple_statements(std::span<const ScannedStatement> statements) {
  if (statements.empty()) channel_.write(BackendMessage(Backend::empty_query_response));
  // If one of several statements fails, its error is the only answer.
  RowSink sink(channel_, {}, {.describes = true, .holds_back = statements.size() > 1});
  for (const ScannedStatement& statement : statements) {
    const std::optional<std::string> database = parse_use_database_command(statement);
    if (database) handler_.use_database(*database);
    const std::string tag = database ? "USE" : execute(statement, {}, sink);
    channel_.write(BackendMessage(Backend::command_complete).string(tag));
  }
}

// The extended protocol

void PgConnection::handle(const Parse& parse) {
  auto prepared = std::make_shared<PreparedStatement>();
  prepared->text = parse.text;
  prepared->statements = scan_statements(prepared->text);
  std::vector<Oid>& types = prepared->parameter_types = parse.parameter_types;
  types.resize(std::max(types.size(), max_bind_parameter_index(prepared->statements)));
  std::ranges::replace(types, Oid{0}, kUnknown.oid);
  prepared_.insert_or_assign(std::string(parse.statement), std::move(prepared));
  channel_.write(BackendMessage(Backend::parse_complete));
}

void PgConnection::handle(const Bind& bind) {
  Portal portal{find_named(prepared_, bind.statement, "Prepared statement")->second, bind.result_formats};
  try {
    portal.parameters = decode_parameters(portal.prepared->statements, portal.prepared->parameter_types, bind);
  } catch (const ParameterError&) {
    portal.parameter_error = std::current_exception();
  }
  portals_.insert_or_assign(std::string(bind.portal), std::move(portal));
  channel_.write(BackendMessage(Backend::bind_complete));
}

void PgConnection::handle(const Describe& describe) {
  if (describe.is_portal) {
    const Portal& portal = find_named(portals_, describe.name, "Portal")->second;
    return describe_rows(*portal.prepared, &portal);
  }
  const PreparedStatement& prepared = *find_named(prepared_, describe.name, "Prepared statement")->second;
  BackendMessage description(Backend::parameter_description);
  description.int16(prepared.parameter_types.size());
  for (Oid type : prepared.parameter_types) description.int32(type);
  channel_.write(description);
  describe_rows(prepared, nullptr);
}

void PgConnection::describe_rows(const PreparedStatement& prepared, const Portal* portal) {
  ArrowSchemaPtr schema;
  if (!prepared.statements.empty() && !prepared.statements.back()[0].is("DEALLOCATE")) {
    const ScannedStatement& last = prepared.statements.back();
    schema = portal ? handler_.describe(last, portal->parameters) : handler_.describe(last, stand_in_parameters(last));
  }
  if (!schema) return channel_.write(BackendMessage(Backend::no_data));
  channel_.write(row_description(*schema, portal ? portal->result_formats : Formats{}));
}

/// The portal ends with this, so that a second Execute cannot repeat a change.
void PgConnection::handle(const Execute& message) {
  const Portal portal = std::move(portals_.extract(find_named(portals_, message.portal, "Portal")).mapped());
  if (portal.parameter_error) std::rethrow_exception(portal.parameter_error);
  const std::span<const ScannedStatement> statements = portal.prepared->statements;
  if (statements.empty()) return channel_.write(BackendMessage(Backend::empty_query_response));

  // A portal has one answer: that of its last statement.
  DiscardingSink unseen;
  for (const ScannedStatement& earlier : statements.first(statements.size() - 1))
    execute(earlier, portal.parameters, unseen);
  RowSink sink(channel_, portal.result_formats, {});
  const std::string tag = execute(statements.back(), portal.parameters, sink);
  channel_.write(BackendMessage(Backend::command_complete).string(tag));
}

void PgConnection::handle(const Close& close) {
  if (close.is_portal)
    portals_.erase(std::string(close.name));
  else
    prepared_.erase(std::string(close.name));
  channel_.write(BackendMessage(Backend::close_complete));
}

void PgConnection::handle(const Flush&) { channel_.flush(); }

void PgConnection::handle(const Sync&) {
  skips_until_sync_ = false;
  report_ready();
}

void PgConnection::handle(const Terminate&) { is_terminated_ = true; }

// Both protocols

std::string PgConnection::execute(const ScannedStatement& statement, std::span<const sql::Parameter> parameters,
                                  BatchSink& sink) {
  if (!statement[0].is("DEALLOCATE")) return handler_.execute_pg_query(statement, parameters, sink);
  deallocate(statement);
  return "DEALLOCATE";
}

void PgConnection::deallocate(const ScannedStatement& statement) {
  const Lexeme& name = statement.lexemes.back();
  const size_t expected_size = statement.size() == 3 && statement[1].is("PREPARE") ? 3 : 2;
  if (statement.size() != expected_size || !name.is_name())
    throw Error{ErrorKind::invalid_input, "Expected ALL or the name of a prepared statement after DEALLOCATE"};
  if (name.is("ALL"))
    prepared_.clear();
  else
    prepared_.erase(name.value());
}

void PgConnection::write_error(const std::exception& error) {
  const std::string_view code = dynamic_cast<const ParameterError*>(&error) ? "22021" : "42000";
  BackendMessage response(Backend::error_response);
  response.byte('S').string("ERROR").byte('C').string(code).byte('M').string(as_utf8(error.what())).byte('\0');
  channel_.write(response);
}

void PgConnection::report_ready() {
  if (!handler_.in_transaction()) portals_.clear();
  channel_.write(BackendMessage(Backend::ready_for_query).byte(handler_.in_transaction() ? 'T' : 'I'));
  channel_.flush();
}

}  // namespace quorvane::postgres
