// The nodes of the audio graph (AudioNode): parts that can be powered and that process samples, for example the
// microphone. A node's clients are the audio chains, and the host, which can switch the node manually.
//
// Each client requests a state, and the node changes to the highest requested one. If its hardware cannot be switched
// off, the node stays in a higher state until the next request repeats the attempt.
#pragma once
#include "hub/audio/graph/node_base.h"

struct AudioFormat {
  // Returns the size of a frame in bytes. It is at least 1, because the host can write any values into the format.
  u32 frame_size() const { return std::max(channels * sample_size, 1u); }

  u32 code = 'PCML';
  u32 rate = 16'000, channels = 1, sample_size = 2;
};

struct AudioFrames {
  std::span<const std::byte> samples;
  u64 time = 0;      // when the samples were read, in microseconds
  u64 position = 0;  // number of frames from the start of the source to the end of these samples
  bool is_last = false;
};

// Properties for manual switching by the host: power, sample processing, and a switch with a node-specific meaning.
enum ManualSwitchProperty : u32 { kPreWarmed = 111, kIORunning, kEnable };

// The event source that signals new output of the node.
struct OutputEventSource {
  u32 kind;
  u64 service;
};

enum class AudioDirection : u8 { upstream, downstream };

class AudioNode : public AudioNodeBase {
 public:
  constexpr AudioNode() { requested_states_[kManualClientNumber] = AudioState::idle; }

  void start() override { state_ = AudioState::idle; }
  IoStatus stop();  // makes the node unavailable until start() is called; only allowed in the state idle
  IoStatus detach(u32 client) override;

  static constexpr u32 kManualClientNumber = std::size(kAudioChains);

  IoStatus registerClientManager(u32 client);
  // A chain changes a node's state by one step at a time.
  IoStatus checkIfReadyForStateChange(u32 client, AudioState requested) const;
  IoStatus requestStateChange(u32 client, AudioState requested);
  // Resets the node to idle regardless of its clients' requests. Fails during a state change.
  IoStatus forceReset();
  AudioState state() const { return state_; }
  AudioState requested_state_without_override(u32 client) const { return requested_states_[client]; }
  // Returns the state that a client requests. While the node's state is overridden, kManualClientNumber counts as
  // requesting the overriding state, and all other clients count as requesting idle.
  AudioState state_requested_by(u32 client) const {
    if (!state_overridden_flag()) return requested_states_[client];
    return client == kManualClientNumber ? override_ : AudioState::idle;
  }

  // An attached client can hold the node in a state. The requests of other clients take effect when the node is
  // released.
  IoStatus applyStateOverride(u32 overrider, AudioState state);
  IoStatus releaseStateOverride(u32 overrider);

  // Manual switching by the host, which counts as a further client: power first, then sample processing. Other clients
  // are not affected.
  IoStatus powerEnable();
  IoStatus powerDisable();
  IoStatus startIO();
  IoStatus stopIO();
  bool isPowerEnableAllowed() const;
  bool isPowerDisableAllowed() const;
  bool isReadyForIO() const { return state_ == AudioState::powered && !is_changing_ && !runs_manually_; }
  u8 flag = 0;  // marks the nodes of a chain during an operation on all of them

  // Repeats a failed hardware change until it succeeds; otherwise something could stay on forever.
  void retry_failed_operations() override {
    if (is_incomplete_ && !is_changing_) ignore(update_state());
  }

  // These functions count samples in frames, whose size depends on the node's input format or output format. A node
  // that is not running discards its input.
  virtual u32 inputFramesAvailable(bool& has_ended);
  virtual u32 outputFramesAvailable() { return 0; }
  IoStatus readInputFrames(std::span<std::byte> buffer, AudioFrames& frames);
  IoStatus writeOutputFrames(const AudioFrames& frames);
  // Processes samples until the source has ended, which may be after this function has returned.
  virtual IoStatus processData() { return IoStatus::unsupported; }
  virtual bool is_processing() const { return false; }

  IoStatus setOutputEventSource(const OutputEventSource& source);
  bool hasOutputEventSource() const { return event_source_.service != 0; }
  IoStatus getOutputEventSource(OutputEventSource& source) const;

  // These functions set the property in all nodes before or behind this node in the audio graph, and stop at the first
  // failure.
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
  // Sets the state property, which the host can only use to reset the node to idle.
  static IoStatus set_state(AudioNodeBase& node, Bytes data);

  // Switches the hardware when the node changes from one state to the next. If this fails, the function must leave the
  // hardware unchanged. It may wait for the hardware.
  virtual IoStatus perform_state_change(AudioState /*from*/, AudioState /*to*/) { return IoStatus::ok; }
  // Changes the state until it matches the clients' requests; failed steps are repeated later.
  IoStatus update_state();
  virtual IoStatus reach_requested_state();
  AudioState highest_requested_state() const {
    return state_overridden_flag() ? override_ : std::ranges::max(requested_states_);
  }
  // Called when the host changes the property kEnable, a switch whose meaning depends on the node. It is independent of
  // the node's state.
  virtual IoStatus perform_enable(bool) { return IoStatus::ok; }
  // Returns whether manual switching of this node also switches all nodes before and behind it in the audio graph.
  virtual bool also_switches_connected_nodes() const { return false; }

  virtual IoStatus read_samples(std::span<std::byte> /*buffer*/, u32& /*size*/) {
    return IoStatus::unsupported;
  }
  virtual IoStatus write_samples(const AudioFrames&) { return IoStatus::unsupported; }

  // Changes bits in a copy of the registers.
  static void modify_register_copy(std::span<std::byte> image, u64 offset, u32 mask, u32 value);

  // Ends playbacks: notifies the chains (chain.h) that have requested the state `running`. Called when the node has
  // played all samples, and before the host resets the node or overrides its state.
  void handleIOCompletion(IoStatus status) const;

  template <typename Action>
  void for_each_neighbour(AudioDirection direction, Action action) const {
    for (const auto [from, to] : kAudioConnections) {
      const bool goes_down = direction == AudioDirection::downstream;
      if (audio_node(goes_down ? from : to) != this) continue;
      AudioNode* const neighbour = audio_node(goes_down ? to : from);
      if (neighbour) action(*neighbour);
    }
  }

  const AudioFormat& input_format() const { return input_format_.value; }
  const AudioFormat& output_format() const { return output_format_.value; }
  constexpr void set_format(const AudioFormat& format) { input_format_ = output_format_ = {format}; }

  u32 passes_ = 0, read_ = 0, written_ = 0;  // number of transfers, number of bytes read and written

 private:
  IoStatus change_override(u32 overrider, AudioState state, const char* text_if_busy);
  IoStatus propagate(AudioDirection direction, u32 id, Bytes data) const;
  bool is_changing_state() const;
  IoStatus log_failed_state_change(AudioState next, IoStatus status) const;  // returns `status`

  IoStatus set_powered(const u32& on);
  IoStatus setRunning(const u32& on);
  IoStatus request_state_for_host(u32 property, u32& flag, bool on);
  static IoStatus set_enabled(AudioNodeBase& node, Bytes data);
  static IoStatus set_state_override(AudioNodeBase& node, Bytes data);

  u32 state_overridden_flag() const { return override_ != AudioState::error; }
  AudioState requested_state() const {
    return state_ == AudioState::error ? state_ : highest_requested_state();
  }
  template <AudioDirection direction>
  u32 neighbour_count() const;
  template <AudioDirection direction>
  static IoStatus list_neighbours(const AudioNodeBase& node, Writer& out);
  static IoStatus list_client_states(const AudioNodeBase& node, Writer& out);

  AudioState state_ = AudioState::error;     // `error`: the node is not started yet
  AudioState override_ = AudioState::error;  // set by the host, replaces all requests; `error`: none
  // Whether a change of the state is in progress. Other requests can arrive meanwhile, because the change may wait for
  // the hardware.
  bool is_changing_ = false;
  bool is_incomplete_ = false;  // the node or its hardware has not reached the requested state
  // State that each client requests, by client number; `error`: not a client of this node.
  std::array<AudioState, kManualClientNumber + 1> requested_states_{};
  u32 is_powered_manually_ = 0, runs_manually_ = 0, is_enabled_ = 0;
  VariableSizeRecord<AudioFormat> input_format_, output_format_;
  OutputEventSource event_source_{};
  u64 position_ = 0;  // number of frames that were read from this node so far
  u32 dropped_ = 0;   // number of bytes that were dropped in the last transfer
};
