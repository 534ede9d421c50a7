// A service: a node in the graph of everything that works in the display image. It stands below its provider, has
// properties that the host can read by name, and works on its provider's workloop unless it has one of its own.
//
// Its life: `attach` to the provider, `start`, `registerService`, after which drivers and clients find it (registry.h);
// in the end `terminate`, which takes everything below it along.
//
//  - `start` runs on the thread that registers the provider: at first that is `main`, in the order of tree.h; below an
//    endpoint it is the queue "q". Whoever waits there keeps all later services waiting, too.
//  - Every operation here may be called by any thread. No start, match or notification is called with a lock held.
//    A child's lock is taken before its provider's, never the other way.
//  - What a subclass adds belongs to its workloop: other threads use getWorkloop()->runAction(...).
#pragma once
// needs: kit/services/termination.cpp kit/services/power_changes.cpp
#include <type_traits>

#include "kernel/threads/lock.h"
#include "kit/objects/collections.h"
#include "kit/work/workloop.h"

// What a service is told about another one.
enum ZLKMessage : u32 {
  kProviderTerminates = 0x4000'0010,  // by the service that its receiver has open
};

// Power changes of the coprocessor itself, or wanted by who is at the other end of a route.
struct ZLKPowerSource {
  enum Kind : u32 { local, remote } kind;
  u32 route;  // of the remote one
};
struct ZLKPowerStates {  // see kernel/protocol/power_state.h
  u32 current, next;
};

class ZLKService : public ZLKObject {
  KIT_CLASS(ZLKService, ZLKObject);

 public:
  enum State : u32 {
    kInactive = 0x01,  // it terminates: nobody attaches to it or opens it any more
    kDeferred = 0x02,  // it has work to finish before
    kTerminationRequested = 0x04,
    kTerminationHandled = 0x08,
    kFinalized = 0x10,
    kRegistered = 0x20,
  };

  constexpr ZLKService() = default;
  ~ZLKService() override;

  // Start. The first one that a subclass overrides is usually `start`.
  virtual bool init(Ref<ZLKDictionary> properties);  // null: none
  virtual bool start(ZLKService* provider);          // false: it is detached again
  virtual void stop(ZLKService* provider);           // the last thing that it is told
  virtual bool attach(ZLKService& provider);
  virtual void detach(ZLKService& provider);
  // Null if it does not start.
  static Ref<ZLKService> attachAndStart(ZLKService& provider, Ref<ZLKService> service,
                                        Ref<ZLKDictionary> properties = nullptr);
  void registerService();

  // End, on the queue "termination": all that go are warned, then told, and then stopped, the deepest first. The hooks
  // run in the gate of the provider's workloop. Who has to finish something sets `defer`, and calls
  // ZLKService::didTerminate with false in it later.
  void terminate(u32 options = 0);
  virtual void willTerminate(ZLKService*) {}
  virtual void didTerminate(ZLKService* provider, bool* defer);
  virtual void message(u32 type, u64 argument, ZLKService& sender);

  // Relations
  enum Relation : u8 { kChildren, kParents, kClients };
  Ref<ZLKService> getProvider() const;  // the first parent, if there is any
  // As they are now: the array does not change.
  Ref<ZLKArray> children() const { return relation(kChildren); }
  Ref<ZLKArray> clients() const { return relation(kClients); }
  // Calls the function with each of them in order, or until it returns true.
  template <typename Function>
  void applyToRelations(Function function, Relation relation) const;
  void message_all(Relation relation, u32 type, u64 argument);  // as their sender
  void detachChild(ZLKService& child);
  virtual Ref<ZLKWorkloop> getWorkloop() const;
  void setWorkloop(Ref<ZLKWorkloop> workloop);

  // Clients that use the service. Nobody opens it twice, and it does not go before they have closed it.
  virtual bool open(ZLKService& client);
  virtual void close(ZLKService& client);
  bool isOpen(const ZLKService* client = nullptr) const;  // by this one, or by anybody
  bool isExclusiveOpen(const ZLKService& client) const;   // by nobody else
  virtual bool handleOpen(ZLKService& client);            // with the lock held, as the next one
  virtual void handleClose(ZLKService& client);

  // Properties. The host can overwrite those of every service that has a session: check kind and size at each read.
  virtual Ref<ZLKObject> getProperty(const ZLKObject& key, const ZLKService* requester = nullptr) const;
  virtual IoStatus setProperty(Ref<ZLKObject> key, Ref<ZLKObject> value,  // null removes it
                               const ZLKService* requester = nullptr);
  Ref<ZLKObject> searchProperty(const ZLKObject& key) const;  // here, then at the providers
  Ref<ZLKDictionary> copyProperties() const;
  Ref<ZLKObject> getPropertyByName(const char* name) const { return getProperty(ZLKString(name)); }
  void setPropertyByName(const char* name, Ref<ZLKObject> value);  // the name outlives the service
  void setNumberProperty(const char* name, u64 value) {
    setPropertyByName(name, ZLKNumber::withNumber(value));
  }
  u64 get_number(const char* name, u64 otherwise) const;  // a property
  Ref<ZLKString> name() const;                            // the class's, if the host has left none

  // Power: providers hear first of a way up, their children first of a way down. False: the service is not done yet,
  // and says later power_state_change_done(). Nobody else hears of the change meanwhile.
  void powerStateChange(const ZLKPowerSource& source, const ZLKPowerStates& states, void* context);
  virtual bool handlePowerStateChange(const ZLKPowerSource&, const ZLKPowerStates&, void*) { return true; }
  void power_state_change_done();

  u32 getInstanceNumber() const { return instance_; }
  u32 state() const;
  bool serialize(ZLKSerialize& output) override;  // with all that stands below it

 private:
  struct Termination;

  bool try_to_attach(ZLKService& provider);
  Ref<ZLKArray> relation(Relation relation) const;
  void add(Relation relation, ZLKService& service);  // with the lock held, as the next two
  void remove(Relation relation, ZLKService& service);
  bool is_ready_to_end() const;
  void change_state(u32 set, u32 clear);
  void finalize_later();

  mutable _ksq_lock lock_;  // guards what follows
  Ref<ZLKArray> relations_[3];
  Ref<ZLKDictionary> properties_;
  Ref<ZLKWorkloop> workloop_;
  u32 state_ = 0;
  u32 instance_ = 0;
  bool has_changed_power_ = false;  // belongs to the workloop
};

template <typename Function>
void ZLKService::applyToRelations(Function function, Relation relation) const {
  const auto all = this->relation(relation);
  for (const auto& object : *all) {
    auto& service = static_cast<ZLKService&>(*object);
    if constexpr (std::is_void_v<decltype(function(service))>)
      function(service);
    else if (function(service))
      return;
  }
}
