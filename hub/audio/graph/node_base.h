// Whatever has a place in the audio graph: it is known by four characters, and shows and takes numbered properties. They all
// live on the run loop of the audio service, so nothing here needs a lock; others ask the service.
#pragma once
// needs: hub/audio/graph/node_by_hand.cpp hub/audio/graph/node_samples.cpp
#include "common/bytes.h"
#include "hub/audio/graph/property.h"
#include "hub/audio/graph/table.h"
#include "hub/framework/run_loops/run_loop.h"

class AudioNodeBase {
 public:
  constexpr AudioNodeBase() = default;
  AudioNodeBase(const AudioNodeBase&) = delete;

  void take_place(const AudioNodeRecord& place);
  static void take_places();  // all that there are
  // In the order of the table, when all others can be found. One that fails is not started.
  virtual IoStatus init(RunLoop&) { return IoStatus::ok; }
  virtual void start() {}
  virtual void ready() {}                   // all services can be found now
  virtual void controller_ready() {}        // the system's management controller can be asked
  virtual void host_power_changed(bool) {}  // whether it is awake
  virtual void wakeHint() {}                // its wearer raises the wrist, if it has asked for that
  virtual void retry() {}                   // what it has failed to do, after it has asked for that

  IoStatus getProperty(u32 id, Writer& out) const;
  IoStatus getProperty32(u32 id, u32& value) const;
  virtual IoStatus setProperty(u32 id, Bytes data);
  IoStatus setProperty32(u32 id, u32 value) { return setProperty(id, bytes_of(value)); }

  // A node may hear of what another one is given. Who can be listened to has room for a few.
  IoStatus registerPropertyChangeNotificationFrom(u32 node, u32 property) const;
  IoStatus registerPropertyChangeNotificationFor(u32 listener, u32 property);
  virtual void propertyChangeNotification(u32 /*node*/, u32 /*property*/, Bytes) {}

  // Of the device behind it, if it has one and that is powered.
  virtual IoStatus readRegister(Bytes /*address*/, std::span<std::byte>) { return IoStatus::unsupported; }
  virtual IoStatus writeRegister(Bytes /*address*/, Bytes) { return IoStatus::unsupported; }

  // What a chain has had played is over.
  virtual void handleEvent(IoStatus) {}

  // By one of the host's clients, who has it for himself.
  IoStatus attach(u32 client);
  virtual IoStatus detach(u32 client);
  bool isAttached() const { return client_ != kNobody; }

  const AudioNodeRecord* record = nullptr;

 protected:
  ~AudioNodeBase() = default;

  static const NodeProperties kProperties;
  virtual const NodeProperties& properties() const { return kProperties; }

  struct Listener {
    u32 node, property;
  };
  virtual std::span<Listener> listeners() { return {}; }

  u32 client() const { return client_; }
  // Of what it is told by the service, which has no use for an answer.
  void report(const char* operation, IoStatus status) const;

 private:
  // Words that the host keeps here.
  struct Values {
    static constexpr u32 kCount = 10;
    struct {
      u32 id, value;
    } values[kCount];
    u32 used;
    Values* next;
  };

  const NodeProperty* find(u32 id) const;
  u32* find_value(u32 id) const;
  IoStatus take_property(u32 id, Bytes data);
  IoStatus keep_value(u32 id, Bytes data);
  void tell_listeners(u32 id, Bytes data);

  u32 identifier() const { return record->identifier; }
  u32 kind() const { return record->kind; }
  u32 property_count() const;
  u32 free_values() const { return values_ ? Values::kCount - values_->used : 0; }

  static constexpr u32 kNobody = ~0u;
  u32 is_attachable_ = 0, client_ = kNobody;
  Values* values_ = nullptr;  // the latest ones
};
