// The full-text engines of a database, one for each table, and the settings that this process has given them. Any
// thread may call these functions. An open engine keeps its table open until it is removed or the database is closed.
#pragma once

#include "fts/engine.h"

namespace quorvane::fts {

/// Returns the table's engine, configured by `set_fts_table_config`, else by the table's entry, else by the defaults.
FtsEnginePtr get_or_open_fts_engine(const TablePtr&);

/// Overrides the table's entry in this process. Without a list of columns, an earlier list stays, or else the entry's.
void set_fts_table_config(const TableRef&, FtsConfig);
void forget_fts_table_config(const TableRef&);
/// Returns the list of columns given to `set_fts_table_config`.
IndexFields overriding_fields(const TableRef&);

enum class IndexFiles { keep, remove };

/// Forgets the engine, with its unsaved changes, and the overriding settings. If a background thread has failed, it
/// throws that error once and leaves settings and files alone.
void remove_fts_engine(const TableRef&, IndexFiles, CallContext&);

/// Flushes and closes the engines of the databases in and below the directory. It throws only if explicit documents
/// could not be saved; their engine then stays open.
void close_fts_engines_in_dir(const Path& directory, CallContext&);

/// Forgets all engines and overriding settings, before the tables of the database are dropped.
void discard_fts_engines(Database&, CallContext&);

// These follow a change of the table, once its lock is released.

/// Brings the files of an enabled index up to date. It reports no error, since the next search catches up anyway.
void fts_after_write(const TablePtr&, CallContext&);
/// Removes the engine and its files, and keeps the settings. It reports no error, since the files are of no use to a
/// new table of this name.
void fts_after_drop_table(const TableRef&, CallContext&);
void fts_after_rename_column(const TableRef&, std::string_view from, std::string_view to, CallContext&);

}  // namespace quorvane::fts
