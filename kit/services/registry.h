// Services find each other: drivers when something to drive registers, and everybody else by notifications.
//
//   const auto watch = addNotification(ZLKServiceNotification::registers, [this](ZLKService& service) {
//     if (auto* const power = _ZLKDynamicCast<PMGRService>(&service)) use(*power);
//   });
//   watch->remove();
#pragma once
#include <functional>

#include "kit/services/service.h"
#include "kit/work/dispatch_queue.h"

// The handler runs on the thread that registers or terminates the service, without a lock.
class ZLKServiceNotification : public ZLKObject {
  KIT_CLASS(ZLKServiceNotification, ZLKObject);

 public:
  enum Type : u32 { registers, terminates };
  using Handler = std::function<void(ZLKService& service)>;

  ZLKServiceNotification(Type type, Handler handler) : type(type), handler_(std::move(handler)) {}
  void invoke(ZLKService& service);
  void remove();  // no call begins after it
  const Type type;

 private:
  bool is_enabled_ = true;
  const Handler handler_;
};

// Those of `registers` are called at once for every service that has registered, in that order.
Ref<ZLKServiceNotification> addNotification(ZLKServiceNotification::Type type,
                                            ZLKServiceNotification::Handler handler);
void notify(ZLKServiceNotification::Type type, ZLKService& service);

// The top of the graph. Its start is the start of all services.
class ZLKRootService : public ZLKService {
  KIT_CLASS(ZLKRootService, ZLKService);

 public:
  static bool create(Ref<ZLKWorkloop> workloop);
  static Ref<ZLKService> getRoot();

  bool start(ZLKService* provider) override;
  void detach(ZLKService&) override {}
};

// Threads for whoever has something to do that waits.
ZLKDispatchQueue& getGlobalQueue();
ZLKDispatchQueue& getTerminationQueue();

Ref<ZLKArray> registered_services();
void printTree();  // of all services, into the log

// For ZLKService.
void add_to_registry(ZLKService& service);
void remove_from_registry(ZLKService& service);
void matchDrivers(ZLKService& service);  // starts the best one of each category
