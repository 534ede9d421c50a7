// A node that can be powered, and that samples may flow through. Its clients are the chains, and the host's hand. Each wishes
// a state, and the node goes as high as the highest wish: it is never lower, and higher only if its hardware refused to go
// down, which the next request tries again.
#pragma once
#include "hub/audio/graph/node_base.h"

struct AudioFormat {
  // The host may write anything.
  u32 frame_size() const { return std::max(channels * sample_size, 1u); }

  u32 code = 'PCML';
  u32 rate = 16'000, channels = 1, sample_size = 2;
};

struct AudioFrames {
  std::span<const std::byte> samples;
  u64 time = 0;      // when they were read, microseconds
  u64 position = 0;  // frames that the source has given until the end of these
  bool is_last = false;
};

// The host's hand: power, samples, and a switch of the node's own.
enum HandProperty : u32 { kPreWarmed = 111, kIORunning, kEnable };

// What signals that a node has something to give.
struct OutputEventSource {
  u32 kind;
  u64 service;
};

enum class AudioDirection : u8 { upstream, downstream };

class AudioNode : public AudioNodeBase {
 public:
  constexpr AudioNode() { wishes_[kHand] = AudioState::idle; }

  void start() override { state_ = AudioState::idle; }
  IoStatus stop();  // from idle, until it is started again
  IoStatus detach(u32 client) override;

  static constexpr u32 kHand = std::size(kAudioChains);

  IoStatus registerClientManager(u32 client);
  // A chain asks for a single step at a time.
  IoStatus checkIfReadyForStateChange(u32 client, AudioState wish) const;
  IoStatus requestStateChange(u32 client, AudioState wish);
  IoStatus forceReset();  // to idle, whatever its clients wish; not in the middle of a way up or down
  AudioState state() const { return state_; }
  AudioState recorded_wish_of(u32 client) const { return wishes_[client]; }
  // What counts: while it is held in a state, the host's hand alone seems to wish that.
  AudioState wish_of(u32 client) const {
    if (!is_state_overridden()) return wishes_[client];
    return client == kHand ? override_ : AudioState::idle;
  }

  // Whoever is attached may hold it in a state. What its clients wish meanwhile counts afterwards.
  IoStatus applyStateOverride(u32 overrider, AudioState state);
  IoStatus releaseStateOverride(u32 overrider);

  // By the host's hand, which is one more client: power first, then samples. Nothing happens to who is there already.
  IoStatus powerEnable();
  IoStatus powerDisable();
  IoStatus startIO();
  IoStatus stopIO();
  bool isPowerEnableAllowed() const;
  bool isPowerDisableAllowed() const;
  bool isReadyForIO() const { return state_ == AudioState::powered && !is_moving_ && !runs_by_hand_; }
  u8 flag = 0;  // for whoever has a chain: it marks all nodes at once

  // What hardware did not do in time is asked for again until it does. Nobody else would come back to what stays on.
  void retry() override {
    if (is_unsettled_ && !is_moving_) ignore(move());
  }

  // Samples are counted in frames of the node's formats. A node that is not running takes none, and counts what it drops.
  virtual u32 inputFramesAvailable(bool& has_ended);
  virtual u32 outputFramesAvailable() { return 0; }
  IoStatus readInputFrames(std::span<std::byte> buffer, AudioFrames& frames);
  IoStatus writeOutputFrames(const AudioFrames& frames);
  // Moves samples until its source has ended, also after it has returned.
  virtual IoStatus processData() { return IoStatus::unsupported; }
  virtual bool is_processing() const { return false; }

  IoStatus setOutputEventSource(const OutputEventSource& source);
  bool hasOutputEventSource() const { return event_source_.service != 0; }
  IoStatus getOutputEventSource(OutputEventSource& source) const;

  // Sets it for all nodes that the samples come from, or go to. The first failure ends it.
  IoStatus propagatePropertyChangeUpstream(u32 id, Bytes data) const {
    return propagate(AudioDirection::upstream, id, data);
  }
  IoStatus propagatePropertyChangeDownstream(u32 id, Bytes data) const {
    return propagate(AudioDirection::downstream, id, data);
  }

 protected:
  ~AudioNode() = default;
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  // What the hardware has to do for a single step. If it fails, all is as before. It may wait for an Outcome.
  virtual IoStatus perform_state_change(AudioState /*from*/, AudioState /*to*/) { return IoStatus::ok; }
  // Brings the node to where its clients want it; what fails is tried again later.
  IoStatus move();
  virtual IoStatus settle();
  AudioState highest_wish() const { return is_state_overridden() ? override_ : std::ranges::max(wishes_); }
  virtual IoStatus perform_enable(bool) { return IoStatus::ok; }  // the host's switch, apart from all states
  virtual bool leads_its_road() const { return false; }  // by hand all of it is switched with this node

  virtual IoStatus read_samples(std::span<std::byte> /*buffer*/, u32& /*size*/) {
    return IoStatus::unsupported;
  }
  virtual IoStatus write_samples(const AudioFrames&) { return IoStatus::unsupported; }

  // In registers that are kept in memory.
  static void write_register_bits(std::span<std::byte> image, u64 offset, u32 mask, u32 value);

  // Tells the chains that wish it to run.
  void handleIOCompletion(IoStatus status) const;

  template <typename Action>
  void for_neighbours(AudioDirection direction, Action action) const {
    for (const auto [from, to] : kAudioFlows) {
      const bool goes_down = direction == AudioDirection::downstream;
      if (audio_node(goes_down ? from : to) != this) continue;
      if (AudioNode* const neighbour = audio_node(goes_down ? to : from)) action(*neighbour);
    }
  }

  const AudioFormat& input_format() const { return input_format_.value; }
  const AudioFormat& output_format() const { return output_format_.value; }
  void set_format(const AudioFormat& format) { input_format_ = output_format_ = {format}; }

  u32 passes_ = 0, read_ = 0, written_ = 0;  // how often samples were moved; bytes

 private:
  IoStatus change_override(u32 overrider, AudioState state, const char* text_if_busy);
  IoStatus propagate(AudioDirection direction, u32 id, Bytes data) const;
  bool is_between() const;

  IoStatus set_powered(const u32& on);
  IoStatus setRunning(const u32& on);
  IoStatus switch_by_hand(u32 property, u32& flag, bool on);
  static IoStatus set_enable(AudioNodeBase& node, Bytes data);
  static IoStatus set_state(AudioNodeBase& node, Bytes data);
  static IoStatus set_override(AudioNodeBase& node, Bytes data);

  u32 is_state_overridden() const { return override_ != AudioState::error; }
  AudioState requested_state() const { return state_ == AudioState::error ? state_ : highest_wish(); }
  template <AudioDirection direction>
  u32 neighbour_count() const;
  template <AudioDirection direction>
  static IoStatus list_neighbours(const AudioNodeBase& node, Writer& out);
  static IoStatus list_client_states(const AudioNodeBase& node, Writer& out);

  AudioState state_ = AudioState::error;        // until it is started
  AudioState override_ = AudioState::error;     // none
  bool is_moving_ = false;                      // its hardware may be waited for, and others ask meanwhile
  bool is_unsettled_ = false;                   // it is not where its clients want it, or not all of its hardware
  std::array<AudioState, kHand + 1> wishes_{};  // `error`: no client of this node
  u32 is_powered_by_hand_ = 0, runs_by_hand_ = 0, is_enabled_ = 0;
  HostRecord<AudioFormat> input_format_, output_format_;
  OutputEventSource event_source_{};
  u64 position_ = 0;  // frames that it has given
  u32 dropped_ = 0;   // bytes, of the last ones
};
