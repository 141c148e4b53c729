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
    Attached& attached = objects_[typeid(T)];
    if (!attached.object) {
      attached.object = std::make_shared<T>();
      if constexpr (requires(T t) { t.reset_after_fork(); })
        attached.reset_after_fork = [](void* object) { static_cast<T*>(object)->reset_after_fork(); };
    }
    return std::static_pointer_cast<T>(attached.object);
  }

  void clear() {
    std::lock_guard guard(mutex_);
    objects_.clear();
  }

  /// Makes the attachments usable in a forked child. A T that has a method of this name sees to itself. Any other may
  /// have been copied with a mutex held, so it is leaked if it `can_be_rebuilt` from files.
  void reset_after_fork(bool can_be_rebuilt) {
    std::construct_at(&mutex_);
    for (auto& [type, attached] : objects_) {
      if (attached.reset_after_fork)
        attached.reset_after_fork(attached.object.get());
      else if (can_be_rebuilt)
        std::construct_at(&attached.object);
    }
  }

 private:
  struct Attached {
    std::shared_ptr<void> object;
    void (*reset_after_fork)(void*) = nullptr;
  };

  std::mutex mutex_;  // Guards `objects_`.
  std::map<std::type_index, Attached> objects_;
};

}  // namespace quorvane
