// The nodes of the audio graph. They all live on the run loop of the audio service, so nothing here needs a lock; others
// ask the service.
#pragma once
#include "hub/audio/graph/property.h"
#include "hub/audio/graph/table.h"
#include "hub/framework/run_loops/run_loop.h"

// Whatever has a place in the graph.
class AudioNodeBase {
 public:
  constexpr AudioNodeBase() = default;
  AudioNodeBase(const AudioNodeBase&) = delete;

  // In the order of the table, when all others can be found.
  virtual IoStatus init(RunLoop&) { return IoStatus::ok; }
  virtual void ready() {}                 // all services can be found now
  virtual void controllerReady() {}       // the system's management controller can be asked
  virtual void hostPowerChanged(bool) {}  // whether it is awake
  virtual void wakeHint() {}              // its wearer raises the wrist, if it has asked for that

  IoStatus getProperty(u32 id, Writer& out) const;
  IoStatus setProperty(u32 id, Bytes data);

  // Of the device behind it, if it has one and that is powered.
  virtual IoStatus readRegister(Bytes /*address*/, std::span<std::byte>) { return IoStatus::unsupported; }
  virtual IoStatus writeRegister(Bytes /*address*/, Bytes) { return IoStatus::unsupported; }

  // Another node has taken what it was given: the amplifier programs its chip with it.
  virtual void propertyChangeNotification(u32 /*node*/, u32 /*property*/, Bytes) {}
  // What a chain has had played is over.
  virtual void handleEvent(IoStatus) {}

  // By one of the host's clients. Nodes don't care who it is.
  IoStatus attach(u32 client);
  IoStatus detach(u32 client);

  const AudioNodeRecord* record = nullptr;

 protected:
  ~AudioNodeBase() = default;

  static const NodeProperties kProperties;
  virtual const NodeProperties& properties() const { return kProperties; }

 private:
  const NodeProperty* find(u32 id) const;
  struct Value {  // a word that the host keeps here
    u32 id, value;
    Value* next;
  };

  u32 identifier() const { return record->identifier; }
  u32 kind() const { return record->kind; }
  u32 is_attachable() const { return record->attachable; }
  u32 property_count() const;
  Value* find_value(u32 id) const;
  IoStatus keep_value(u32 id, Bytes data);

  static constexpr u32 kNobody = ~0u;
  u32 client_ = kNobody;
  Value* values_ = nullptr;
};

struct AudioFormat {
  u32 code = 'PCML';
  u32 rate = 16'000, channels = 1, sample_size = 2;

  u32 frame_size() const { return channels * sample_size; }
};

struct AudioFrames {
  std::span<const std::byte> samples;
  u64 time;      // of the first one, microseconds
  u64 position;  // bytes since the start
  bool is_last = false;
};

// A node that can be powered. Its clients are the chains, and the host's hand (properties 111 and 112). Each wishes a state,
// and the node goes as high as the highest wish: it is never lower, and higher only if its hardware refused to go down,
// which the next request tries again.
class AudioNode : public AudioNodeBase {
 public:
  static constexpr u32 kHand = std::size(kAudioChains);

  IoStatus registerClientManager(u32 client);
  IoStatus requestStateChange(u32 client, AudioState wish);
  void forceReset();  // to idle, whatever its clients wish; not in the middle of a way up or down
  AudioState state() const { return state_; }
  // While it is held in a state, the host's hand alone seems to wish that.
  AudioState wish_of(u32 client) const {
    return !is_state_overridden() ? wishes_[client] : client == kHand ? override_ : AudioState::idle;
  }

  // A single party may hold it in a state, if the node has named one. What its clients wish meanwhile counts afterwards.
  IoStatus applyStateOverride(u32 overrider, AudioState state);
  IoStatus releaseStateOverride(u32 overrider);

  // What a node without samples has no use for.
  virtual u32 inputBytesAvailable() { return 0; }
  virtual u32 outputBytesAvailable() { return 0; }
  virtual IoStatus readInputFrames(std::span<std::byte>, AudioFrames&) { return IoStatus::unsupported; }
  virtual IoStatus writeOutputFrames(const AudioFrames&) { return IoStatus::unsupported; }
  virtual bool hasEnded() { return false; }  // it has no more to give
  // Moves samples until its source has ended.
  virtual IoStatus processData() { return IoStatus::unsupported; }

  AudioFormat format;  // of what it gives and takes

 protected:
  ~AudioNode() = default;
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  // What the hardware has to do for a single step. If it fails, all is as before. It may wait for an Outcome.
  virtual IoStatus performStateChange(AudioState /*from*/, AudioState /*to*/) { return IoStatus::ok; }
  // Brings the node to where its clients want it.
  virtual IoStatus settle();
  AudioState highest_wish() const { return is_state_overridden() ? override_ : std::ranges::max(wishes_); }

  // Tells the chains that wish it to run.
  void handleIOCompletion(IoStatus status) const;

  // Where its samples come from, or null, and who takes them at the moment.
  AudioNode* upstream() const;
  template <typename Action>
  void for_running_sinks(Action action) const {
    for (const auto [from, to] : kAudioFlows)
      if (AudioNode* const sink = audio_node(from) == this ? audio_node(to) : nullptr)
        if (sink->state() == AudioState::running) action(*sink);
  }

  static constexpr u32 kNoOverrider = 'null';
  u32 overrider_ = kNoOverrider;

  u32 passes_ = 0, read_ = 0, written_ = 0;  // how often samples were moved; bytes

 private:
  IoStatus setPowered(const u32& on);
  IoStatus setRunning(const u32& on);
  IoStatus ask_by_hand(AudioState state, u32& flag, bool on);
  IoStatus change_override(u32 overrider, AudioState state, const char* text_if_busy);
  u32 is_state_overridden() const { return override_ != AudioState::error; }
  AudioState requested_state() const { return highest_wish(); }
  u32 downstream_count() const;
  u32 upstream_count() const;
  std::array<u32, 1 + std::size(kAudioChains)> client_states() const;

  AudioState state_ = AudioState::idle;
  AudioState override_ = AudioState::error;     // none
  bool is_moving_ = false;                      // its hardware may be waited for, and others ask meanwhile
  std::array<AudioState, kHand + 1> wishes_{};  // `error`: no client of this node
  u32 is_powered_by_hand_ = 0, runs_by_hand_ = 0;
};
