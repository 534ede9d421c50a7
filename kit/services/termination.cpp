// Terminates services. `terminate` marks all affected services. Then a job on the queue "termination" processes them in
// three passes.
#include "kit/log.h"
#include "kit/services/registry.h"

struct ZLKService::Termination {
  // Adds the service and all services below it to the set of services to terminate. If a client has opened a service,
  // that service and all services below it are skipped. An exception is a service whose only client is one of its
  // parents: it is terminated, and notify_clients() notifies the parent.
  static void collect_services(ZLKService& service, ZLKArray& set) {
    {
      const LockGuard lock(service.lock_);
      if (service.state_ & kInactive || !can_terminate(service)) return;
      service.state_ |= kInactive | kTerminationRequested;
    }
    set.setObject(&service);
    notify(ZLKServiceNotification::terminated, service);
    service.applyToRelations([&](ZLKService& child) { collect_services(child, set); }, kChildren);
  }

  static bool can_terminate(const ZLKService& service) {
    bool is_free = true;  // a service without parents is free
    const auto check = [&](ZLKService& parent) {
      is_free = service.isExclusiveOpen(parent);
      return is_free;  // true ends the loop: no client except this parent has opened the service
    };
    service.applyToRelations(check, kParents);
    return is_free;
  }

  // The functions of a service run on the workloop of its provider.
  template <typename Action>
  static void run_in_gate(ZLKService& service, Action action) {
    const auto provider = service.getProvider();
    const auto workloop = provider ? provider->getWorkloop() : service.getWorkloop();
    ZLK_ASSERT(workloop, "workloop", service.class_name());
    workloop->runAction([&] { action(provider.get()); });
  }

  template <typename Action>
  static void for_each_deepest_first(const ZLKArray& set, Action action) {
    for (std::size_t i = set.getCount(); i-- > 0;) action(static_cast<ZLKService&>(*set.getObject(i)));
  }

  static void handle(const ZLKArray& set) {
    zlk_log(kLogLifecycle, "handleTerminate");
    for (const auto& object : set) {
      ZLKService& service = static_cast<ZLKService&>(*object);
      run_in_gate(service, [&](ZLKService* provider) { service.willTerminate(provider); });
    }
    for_each_deepest_first(set, notify_clients);
    for_each_deepest_first(set, finalize);
  }

  static void notify_clients(ZLKService& service) {
    service.send_to_all(kClients, kProviderTerminating, 0);
    // Sets kTerminationDeferred before calling didTerminate(): a service that defers its termination may finish its
    // work, which clears the flag, before that function returns.
    service.change_state(kTerminationDeferred, 0);
    bool defers = false;
    run_in_gate(service, [&](ZLKService* provider) { service.didTerminate(provider, &defers); });
    if (defers) service.log_lifecycle("deferred termination");
    service.change_state(kTerminationHandled, defers ? 0u : kTerminationDeferred);
  }

  static void finalize(ZLKService& service) {
    zlk_log(kLogLifecycle, "finalizeTerminate for [%s:%p]", service.class_name(),
            static_cast<void*>(&service));
    const Ref<ZLKService> held(&service);
    {
      const LockGuard lock(service.lock_);
      if (!service.can_finalize()) return;
      service.state_ |= kFinalized;
    }
    run_in_gate(service, [&](ZLKService* provider) {
      service.stop(provider);
      if (provider) service.detach(*provider);
    });
    remove_from_registry(service);
  }
};

void ZLKService::change_state(u32 set, u32 clear) {
  const LockGuard lock(lock_);
  state_ = (state_ | set) & ~clear;
}

bool ZLKService::can_finalize() const {
  constexpr u32 kEnd = kTerminationRequested | kTerminationHandled;
  return (state_ & (kEnd | kTerminationDeferred | kFinalized)) == kEnd &&
         relations_[kClients]->getCount() == 0;
}

void ZLKService::schedule_finalize() {
  getTerminationQueue().enqueue([held = Ref<ZLKService>(this)] { Termination::finalize(*held); });
}

void ZLKService::terminate(u32) {
  log_lifecycle("terminate [state:%x]", state());
  const auto set = ZLKArray::create();
  Termination::collect_services(*this, *set);
  if (set->getCount()) getTerminationQueue().enqueue([set] { Termination::handle(*set); });
}

void ZLKService::didTerminate(ZLKService*, bool* defer) {
  if (*defer) return;
  bool ends_deferral = false;
  {
    const LockGuard lock(lock_);
    ends_deferral = state_ & kTerminationDeferred;
    state_ &= ~kTerminationDeferred;
    ends_deferral &= can_finalize();
  }
  if (ends_deferral) schedule_finalize();
}
