// Watching the files: a recorder for simulated power cuts, and a hook that runs in the middle of a read.

#include <mutex>

#include "base/file_observer.h"
#include "probe.h"

namespace quorvane::python {
namespace {

constexpr std::array kKindNames = {"open", "create", "create_directory", "write", "resize", "sync", "rename", "remove"};

struct RecordedEvent {
  FileEvent::Kind kind;
  Path path;
  uint64_t inode, offset;
  std::string bytes;
};

/// Lock files change through their mappings, unseen by the observer. They are compared with their last state before
/// each event, and a difference is recorded as a write.
struct WatchedLockFile {
  File file;
  std::string seen = {};
};

std::recursive_mutex recording;
std::vector<RecordedEvent> events;
std::vector<WatchedLockFile> lock_files;

void record_lock_files() {
  for (auto& [file, seen] : lock_files) {
    std::string now = file.read();
    if (now != seen) events.push_back({FileEvent::Kind::write, file.path(), file.stamp().inode, 0, seen = now});
  }
}

void record(const FileEvent& event) {
  if (event.kind == FileEvent::Kind::open) return;
  std::lock_guard guard(recording);
  record_lock_files();
  events.push_back({event.kind, event.path, event.inode, event.offset, std::string(event.bytes)});
  if (event.kind == FileEvent::Kind::create && event.path.extension() == ".lock")
    lock_files.push_back({File(event.path, File::Mode::read)});
}

void record_files(bool on) {
  std::lock_guard guard(recording);
  events.clear();
  lock_files.clear();
  observe_files(on ? record : nullptr);
}

Object take_file_events() {
  std::lock_guard guard(recording);
  record_lock_files();
  Object list(PyList_New(0));
  for (const auto& [kind, path, inode, offset, bytes] : std::exchange(events, {})) {
    Object event(Py_BuildValue("ssKKN", kKindNames[static_cast<size_t>(kind)], path.c_str(), inode, offset,
                               PyBytes_FromStringAndSize(bytes.data(), bytes.size())));
    checked(PyList_Append(list.get(), event.get()));
  }
  return list;
}

Path awaited_path;
PyObject* awaiting_callback = nullptr;

void call_back_at_open(const FileEvent& event) {
  if (event.kind != FileEvent::Kind::open || event.path != awaited_path) return;
  observe_files(nullptr);
  const PyGILState_STATE state = PyGILState_Ensure();
  PyObject* callback = std::exchange(awaiting_callback, nullptr);
  PyObject* result = PyObject_CallNoArgs(callback);
  if (!result) PyErr_WriteUnraisable(callback);
  Py_XDECREF(result);
  Py_DECREF(callback);
  PyGILState_Release(state);
}

void at_next_open(Path path, PyObject* callback) {
  awaited_path = std::move(path);
  Py_XSETREF(awaiting_callback, Py_NewRef(callback));
  observe_files(call_back_at_open);
}

const Functions kFunctions{
    function<record_files>("record_files(on)",
                           "Starts or stops recording every change that this module makes to files."),
    function<take_file_events>("take_file_events()", "Returns (kind, path, inode, offset, bytes) for each new event."),
    function<at_next_open>("at_next_open(path, callback)",
                           "Calls back once, when this module has opened the file. The callback may only use _core, "
                           "and call this function again."),
};

}  // namespace
}  // namespace quorvane::python
