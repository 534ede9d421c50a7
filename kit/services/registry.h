// The list of registered services. Drivers are started when a suitable service registers. Other services use
// notifications.
//
//   const auto watch = addNotification(ZLKServiceNotification::registered, [this](ZLKService& service) {
//     if (auto* const power = _ZLKDynamicCast<PMGRService>(&service)) use(*power);
//   });
//   watch->remove();
#pragma once
#include <functional>

#include "kit/services/service.h"
#include "kit/work/dispatch_queue.h"

// Calls a handler when a service registers or terminates. The handler runs on the thread that registers or terminates
// the service, which holds no lock.
class ZLKServiceNotification : public ZLKObject {
  KIT_CLASS(ZLKServiceNotification, ZLKObject);

 public:
  enum Type : u32 { registered, terminated };
  using Handler = std::function<void(ZLKService& service)>;

  ZLKServiceNotification(Type type, Handler handler) : type(type), handler_(std::move(handler)) {}
  void invoke(ZLKService& service);
  void remove();  // after this, no further call begins
  const Type type;

 private:
  bool is_enabled_ = true;
  const Handler handler_;
};

// A handler for `registered` is called at once for all services that are already registered, in the order of their
// registration, and later for each new one.
Ref<ZLKServiceNotification> addNotification(ZLKServiceNotification::Type type,
                                            ZLKServiceNotification::Handler handler);
void notify(ZLKServiceNotification::Type type, ZLKService& service);

// The root of the service graph. Starting it starts all services.
class ZLKRootService : public ZLKService {
  KIT_CLASS(ZLKRootService, ZLKService);

 public:
  static bool create(Ref<ZLKWorkloop> workloop);
  static Ref<ZLKService> getRoot();

  bool start(ZLKService* provider) override;
  void detach(ZLKService&) override {}
};

// Queues for work that blocks, which must not run on the caller's thread.
ZLKDispatchQueue& getGlobalQueue();
ZLKDispatchQueue& getTerminationQueue();

Ref<ZLKArray> registered_services();
void printTree();  // writes all services to the log

// These functions are for ZLKService.
void add_to_registry(ZLKService& service);
void remove_from_registry(ZLKService& service);
void matchDrivers(ZLKService& service);  // starts the best driver of each category
