// A service is a node in the graph of all functions of the display image. It is located below its provider, has
// properties that the host can read by name, and runs on the workloop of its provider unless it has its own.
//
// Its lifecycle consists of `attach`, `start`, and `registerService`, after which drivers and clients can find it
// (registry.h). `terminate` also terminates all services below it.
//
// - `start` runs on the thread that registers the provider. While the image starts, this is the thread "main", which
//   starts the services one after the other. Endpoints register later, on the dispatch queue "q", so the services below
//   them start there. If `start` waits, all later services must wait as well.
// - All functions here may be called by any thread. `start`, ZLKDriverRecord::match and notifications are called without
//   a lock. The lock of a child is taken before that of its provider, never the other way round.
// - Members of subclasses are protected by their workloop. Other threads use getWorkloop()->runAction(...).
#pragma once
// needs: kit/services/termination.cpp kit/services/power_changes.cpp
#include <type_traits>

#include "kernel/scheduler/lock.h"
#include "kit/objects/collections.h"
#include "kit/work/workloop.h"

// Messages between services
enum ZLKMessage : u32 {
  kProviderTerminating = 0x4000'0010,  // sent by a service to its clients
};

// Whose power state changes: that of the coprocessor, or that of the processor at the other end of a mailbox route
struct ZLKPowerSource {
  enum Kind : u32 { local, remote } kind;
  u32 route;  // number of the route, if `kind` is `remote`
};
struct ZLKPowerStates {  // see kernel/protocol/power_state.h
  u32 current, next;
};

class ZLKService : public ZLKObject {
  KIT_CLASS(ZLKService, ZLKObject);

 public:
  enum State : u32 {
    kInactive = 0x01,             // the service is being terminated and can't be attached to or opened
    kTerminationDeferred = 0x02,  // the service must finish some work before it ends
    kTerminationRequested = 0x04,
    kTerminationHandled = 0x08,
    kFinalized = 0x10,
    kRegistered = 0x20,
  };

  constexpr ZLKService() = default;
  ~ZLKService() override;

  // Functions that start and stop the service. Subclasses usually only override `start`.
  virtual bool init(Ref<ZLKDictionary> properties);  // null: no properties
  virtual bool start(ZLKService* provider);          // if it returns false, the service is detached again
  virtual void stop(ZLKService* provider);           // called at the end of the termination, before `detach`
  virtual bool attach(ZLKService& provider);
  virtual void detach(ZLKService& provider);
  // Returns null if the service does not start.
  static Ref<ZLKService> attachAndStart(ZLKService& provider, Ref<ZLKService> service,
                                        Ref<ZLKDictionary> properties = nullptr);
  void registerService();

  // Termination, which runs on the queue "termination". First, `willTerminate` is called for all affected services,
  // beginning with the highest one. Then `didTerminate` is called for all of them, and finally `stop`, both beginning
  // with the lowest one. These functions run in the gate of the provider's workloop. If a service must finish some work
  // first, its `didTerminate` sets `*defer` to true. After the work, the service calls ZLKService::didTerminate with
  // `*defer` set to false.
  void terminate(u32 options = 0);
  virtual void willTerminate(ZLKService*) {}
  virtual void didTerminate(ZLKService* provider, bool* defer);
  virtual void message(u32 type, u64 argument, ZLKService& sender);

  // Relations
  enum Relation : u8 { kChildren, kParents, kClients };
  Ref<ZLKService> getProvider() const;  // the first parent, or null
  // The current relations. The returned array never changes.
  Ref<ZLKArray> children() const { return related_services(kChildren); }
  Ref<ZLKArray> clients() const { return related_services(kClients); }
  // Calls the function for each related service in order, until it returns true.
  template <typename Function>
  void applyToRelations(Function function, Relation relation) const;
  void send_to_all(Relation relation, u32 type, u64 argument);  // with this service as the sender
  void detachChild(ZLKService& child);
  virtual Ref<ZLKWorkloop> getWorkloop() const;
  void setWorkloop(Ref<ZLKWorkloop> workloop);

  // Clients that use the service. Each can open it once. The service is not terminated before all clients have closed
  // it.
  virtual bool open(ZLKService& client);
  virtual void close(ZLKService& client);
  // Whether this client has opened the service; null: whether any client has.
  bool isOpen(const ZLKService* client = nullptr) const;
  bool isExclusiveOpen(const ZLKService& client) const;  // whether no other client has opened the service
  virtual bool handleOpen(ZLKService& client);  // handleOpen and handleClose are called with `lock_` held
  virtual void handleClose(ZLKService& client);

  // Properties. If a service has a session, the host can change them, so check type and size whenever you read them.
  virtual Ref<ZLKObject> getProperty(const ZLKObject& key, const ZLKService* requester = nullptr) const;
  virtual IoStatus setProperty(Ref<ZLKObject> key, Ref<ZLKObject> value,  // null removes the property
                               const ZLKService* requester = nullptr);
  Ref<ZLKObject> searchProperty(const ZLKObject& key) const;  // searches here and at the providers
  Ref<ZLKDictionary> copyProperties() const;
  Ref<ZLKObject> getPropertyByName(const char* name) const { return getProperty(ZLKString(name)); }
  void setPropertyByName(const char* name, Ref<ZLKObject> value);  // the name must outlive the service
  void setNumberProperty(const char* name, u64 value) {
    setPropertyByName(name, ZLKNumber::withNumber(value));
  }
  // Returns a numeric property, or `default_value` if there is none.
  u64 get_number(const char* name, u64 default_value) const;
  // The property "name", or the name of the service's class if the host has removed it.
  Ref<ZLKString> name() const;

  // Power changes. When the power increases, providers are notified first; when it decreases, children are. If
  // `handlePowerStateChange` returns false, the service must call `power_state_change_done` later. Until then,
  // powerStateChange() waits and notifies no further services.
  void powerStateChange(const ZLKPowerSource& source, const ZLKPowerStates& states, void* context);
  virtual bool handlePowerStateChange(const ZLKPowerSource&, const ZLKPowerStates&, void*) { return true; }
  void power_state_change_done();

  u32 getInstanceNumber() const { return instance_; }
  u32 state() const;
  bool serialize(ZLKSerialize& output) override;  // includes all services below it

 private:
  struct Termination;

  bool try_to_attach(ZLKService& provider);
  Ref<ZLKArray> related_services(Relation relation) const;
  void add(Relation relation, ZLKService& service);  // called with the lock held, as are the next two
  void remove(Relation relation, ZLKService& service);
  bool can_finalize() const;
  void change_state(u32 set, u32 clear);
  void schedule_finalize();

  mutable _ksq_lock lock_;  // protects the members below
  Ref<ZLKArray> relations_[3];
  Ref<ZLKDictionary> properties_;
  Ref<ZLKWorkloop> workloop_;
  u32 state_ = 0;
  u32 instance_ = 0;
  bool has_changed_power_ = false;  // protected by the workloop instead of `lock_`
};

template <typename Function>
void ZLKService::applyToRelations(Function function, Relation relation) const {
  const auto all = this->related_services(relation);
  for (const auto& object : *all) {
    auto& service = static_cast<ZLKService&>(*object);
    if constexpr (std::is_void_v<decltype(function(service))>)
      function(service);
    else if (function(service))
      return;
  }
}
