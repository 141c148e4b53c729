// The PostgreSQL types that the server knows by name.
#pragma once

#include <cstdint>
#include <string_view>

#include "server/postgres/messages.h"

namespace quorvane::postgres {

struct PgType {
  Oid oid;
  std::string_view name;      // As pg_type has it.
  int16_t size;               // In bytes, or -1 if it varies.
  std::string_view sql_name;  // As information_schema has it.
};

inline constexpr PgType kBool{16, "bool", 1, "boolean"};
inline constexpr PgType kBytea{17, "bytea", -1, "bytea"};
inline constexpr PgType kName{19, "name", 64, "name"};
inline constexpr PgType kInt8{20, "int8", 8, "bigint"};
inline constexpr PgType kInt2{21, "int2", 2, "smallint"};
inline constexpr PgType kInt4{23, "int4", 4, "integer"};
inline constexpr PgType kText{25, "text", -1, "text"};
inline constexpr PgType kOid{26, "oid", 4, "oid"};
inline constexpr PgType kJson{114, "json", -1, "json"};
inline constexpr PgType kFloat4{700, "float4", 4, "real"};
inline constexpr PgType kFloat8{701, "float8", 8, "double precision"};
inline constexpr PgType kUnknown{705, "unknown", -2, "unknown"};
inline constexpr PgType kBpchar{1042, "bpchar", -1, "character"};
inline constexpr PgType kVarchar{1043, "varchar", -1, "character varying"};
inline constexpr PgType kDate{1082, "date", 4, "date"};
inline constexpr PgType kTime{1083, "time", 8, "time"};
inline constexpr PgType kTimestamp{1114, "timestamp", 8, "timestamp"};
inline constexpr PgType kTimestamptz{1184, "timestamptz", 8, "timestamp with time zone"};
inline constexpr PgType kInterval{1186, "interval", 16, "interval"};
inline constexpr PgType kNumeric{1700, "numeric", -1, "numeric"};
inline constexpr PgType kUuid{2950, "uuid", 16, "uuid"};
inline constexpr PgType kJsonb{3802, "jsonb", -1, "jsonb"};

/// Binary dates and timestamps count from 2000-01-01, which is this many days and microseconds after our epoch.
inline constexpr int32_t kEpochDays = 10'957;
inline constexpr int64_t kEpochMicros = kEpochDays * int64_t{86'400'000'000};

}  // namespace quorvane::postgres
