// State that higher layers attach to a table or a database, keyed by its C++ type: one object of each type.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <typeindex>

namespace quorvane {

class Attachments {
 public:
  /// Returns the attached T, which the first call constructs. Any thread may call this, so a T must be thread-safe.
  template <class T>
  std::shared_ptr<T> get() {
    std::lock_guard guard(mutex_);
    auto& object = objects_[typeid(T)];
    if (!object) object = std::make_shared<T>();
    return std::static_pointer_cast<T>(object);
  }

  void clear() {
    std::lock_guard guard(mutex_);
    objects_.clear();
  }

  void reset_after_fork() { std::construct_at(&mutex_); }

 private:
  std::mutex mutex_;  // Guards `objects_`.
  std::map<std::type_index, std::shared_ptr<void>> objects_;
};

}  // namespace quorvane
