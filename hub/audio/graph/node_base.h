// Base class of all nodes and chains in the audio graph. A node is identified by four characters and has numbered
// properties. All nodes run on the audio service's run loop, so they need no locks; other threads have to use the
// functions of service.h.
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

  void set_record(const AudioNodeRecord& entry);
  // Links each node of the image with its entry in the table of the audio graph.
  static void link_nodes_to_table();
  // Called in the order of table.h, when all other nodes can already be found. A node whose init() has failed is not
  // started.
  virtual IoStatus init(RunLoop&) { return IoStatus::ok; }
  virtual void start() {}
  virtual void ready() {}                    // all services are available
  virtual void on_controller_ready() {}      // the system's management controller is available
  virtual void host_power_changed(bool) {}   // the host has woken (true) or fallen asleep (false)
  virtual void wakeHint() {}                 // the wrist was raised; only after registerForWakeHint()
  virtual void retry_failed_operations() {}  // only after schedule_audio_node_retry()

  IoStatus getProperty(u32 id, Writer& out) const;
  IoStatus getProperty32(u32 id, u32& value) const;
  virtual IoStatus setProperty(u32 id, Bytes data);
  IoStatus setProperty32(u32 id, u32 value) { return setProperty(id, bytes_of(value)); }

  // Registers a listener: a node that is notified when a property of another node is set. Each node has space for a few
  // listeners.
  IoStatus registerPropertyChangeNotificationFrom(u32 node, u32 property) const;
  IoStatus registerPropertyChangeNotificationFor(u32 listener, u32 property);
  virtual void propertyChangeNotification(u32 /*node*/, u32 /*property*/, Bytes) {}

  // These functions access the registers of the node's device while it is powered.
  virtual IoStatus readRegister(Bytes /*address*/, std::span<std::byte>) { return IoStatus::unsupported; }
  virtual IoStatus writeRegister(Bytes /*address*/, Bytes) { return IoStatus::unsupported; }

  // Only for chains (chain.h): called when a node of the chain has played all samples, or cannot continue.
  virtual void handleEvent(IoStatus) {}

  // Gives one of the host's clients the exclusive right to override the node's state.
  IoStatus attach(u32 client);
  virtual IoStatus detach(u32 client);
  bool isAttached() const { return client_ != kNoClient; }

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
  // Logs the result of an operation that has no caller to return it to, for example because a notification has started
  // it.
  void report(const char* operation, IoStatus status) const;

 private:
  // Custom properties that the host stores in the node.
  struct CustomPropertyBlock {
    static constexpr u32 kCount = 10;
    struct {
      u32 id, value;
    } values[kCount];
    u32 used;
    CustomPropertyBlock* next;
  };

  const NodeProperty* find(u32 id) const;
  u32* find_value(u32 id) const;
  IoStatus handle_set_property(u32 id, Bytes data);
  IoStatus store_value(u32 id, Bytes data);
  void notify_listeners(u32 id, Bytes data);

  u32 identifier() const { return record->identifier; }
  u32 kind() const { return record->kind; }
  u32 property_count() const;
  u32 free_custom_property_count() const { return values_ ? CustomPropertyBlock::kCount - values_->used : 0; }

  static constexpr u32 kNoClient = ~0u;
  u32 is_attachable_ = 0, client_ = kNoClient;
  CustomPropertyBlock* values_ = nullptr;  // list of blocks with custom properties, the newest block first
};
