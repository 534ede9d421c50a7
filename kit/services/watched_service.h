// Refers to the first registered service of a class. When that service is terminated, the next registered one is used.
//
//   WatchedService<PMGRService> power_manager_;
//   power_manager_.watch([this] { registerService(); });  // called when one has registered
//   if (const auto manager = power_manager_.get()) ...
#pragma once
#include "kit/services/registry.h"

template <typename Kind>
class WatchedService {
 public:
  constexpr WatchedService() = default;
  WatchedService(const WatchedService&) = delete;

  void watch(std::function<void()> on_registered = [] {}) {
    published_ =
        addNotification(ZLKServiceNotification::registered, [this, on_registered](ZLKService& service) {
          if (auto* const found = _ZLKDynamicCast<Kind>(&service); found && replace(nullptr, found))
            on_registered();
        });
    terminated_ = addNotification(ZLKServiceNotification::terminated, [this](ZLKService& service) {
      if (auto* const found = _ZLKDynamicCast<Kind>(&service)) replace(found, nullptr);
    });
  }
  void end() {
    for (const auto& notification : {published_, terminated_})
      if (notification) notification->remove();
    if (const auto held = get()) replace(held.get(), nullptr);
  }

  Ref<Kind> get() const {
    const LockGuard lock(lock_);
    return service_;
  }

 private:
  bool replace(const Kind* expected, Ref<Kind> by) {
    const LockGuard lock(lock_);
    if (service_.get() != expected) return false;
    std::swap(service_, by);
    return true;
  }

  Ref<ZLKServiceNotification> published_, terminated_;
  mutable _ksq_lock lock_;
  Ref<Kind> service_;  // protected by `lock_`
};
