// A chain switches the nodes of one path through the audio graph together, step by step, on request of its client.
#pragma once
// needs: hub/audio/graph/chain_by_hand.cpp
#include "hub/audio/graph/node.h"
#include "hub/audio/protocol.h"

// These functions are not defined: calling one makes an invalid table fail to compile.
void error_chain_within_chain();
void error_duplicate_node();
void error_node_orders_differ();

// Some nodes of the graph in a certain order.
class AudioNodeSequence {
 public:
  consteval AudioNodeSequence(std::initializer_list<AudioNodeId> node_ids) : count_(node_ids.size()) {
    for (u32 i = 0; i < count_; ++i) {
      node_ids_[i] = node_ids.begin()[i];
      if (std::ranges::find(kAudioChains, node_ids_[i]) != std::end(kAudioChains)) error_chain_within_chain();
      if (std::ranges::count(node_ids, node_ids_[i]) != 1) error_duplicate_node();
    }
  }
  constexpr auto begin() const { return node_ids_.begin(); }
  constexpr auto end() const { return node_ids_.begin() + count_; }
  constexpr u32 size() const { return count_; }

 private:
  std::array<AudioNodeId, 7> node_ids_{};
  u32 count_;
};

// The orders in which a chain switches its nodes. All three contain the same nodes.
struct ChainSwitchingOrders {
  AudioNodeSequence up, down;
  AudioNodeSequence listed = up;  // order of the nodes in the list that the host can read
};

class AudioChain : public AudioNodeBase {
 public:
  constexpr explicit AudioChain(const ChainSwitchingOrders& order) : order_(order) {
    for (const AudioNodeSequence& other : {order.down, order.listed})
      if (!checkIfInNodeSet(other) || other.size() != order.up.size()) error_node_orders_differ();
  }

  IoStatus init(RunLoop&) override;
  // Returns whether all nodes of the sequence belong to the chain.
  constexpr bool checkIfInNodeSet(const AudioNodeSequence& sequence) const {
    return std::ranges::all_of(sequence, [this](AudioNodeId node_id) {
      return std::ranges::find(order_.up, node_id) != order_.up.end();
    });
  }

  // Changes the state of all nodes. Upwards: if a node fails, the nodes before it go back, and the chain stays in the
  // last state that all nodes have reached. Downwards: every node is switched, even if another node fails, so that no
  // node keeps others switched on. A failed node is switched again with each further step; the status says whether all
  // nodes have reached the state.
  IoStatus request_state(AudioState wanted);
  AudioState state() const { return state_; }
  bool is_changing_state() const { return state_ != requested_; }
  IoStatus checkNodesReady(AudioState next) const;
  // Switches all nodes of the chain to idle, even if other chains still use them. The other chains then have to request
  // their states again.
  virtual IoStatus forceResetNodes();

  static AudioChain* find(u32 identifier);  // null if there is none
  // Handles a request of the chain's client. A client inside the image can pass a callback.
  IoStatus request_power(const ClientPowerRequest& request);
  virtual IoStatus play(const ClientPlayHapticRequest&) { return IoStatus::unsupported; }

  // These functions switch all nodes of the chain manually for the host, independent of the chain's state. Either all
  // nodes are switched on, or none.
  IoStatus powerEnable(bool on);
  IoStatus enable_io(bool on);
  bool allNodesPowerChangeAllowed(bool enable) const;
  bool allNodesReadyForIO() const;
  IoStatus setNodesEnable(u8 value);
  void setNodeFlag(u8 value) const;

  // Returns whether any output is powered. During that time, the microphone records the watch's own sounds.
  static bool is_any_output_powered();

 protected:
  ~AudioChain() = default;
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  virtual IoStatus handle_power_request(const ClientPowerRequest& request, AudioState wanted);

  // Logs a failed step; subclasses use other texts.
  virtual void log_failed_step(const AudioNodeRecord& node, AudioState next, IoStatus status) const;
  // The logged text is the node's name, followed by the call.
  static void log_failed_call(const AudioNodeRecord& node, const char* call, IoStatus status);

 private:
  IoStatus setPowerRequest(const ClientPowerRequest& request);
  static IoStatus set_state(AudioNodeBase& node, Bytes data);
  IoStatus set_powered(const u32& on);
  IoStatus setRunning(const u32& on);
  IoStatus setEnable(const u32& value);
  static IoStatus get_node_list(const AudioNodeBase& node, Writer& out);

  bool is_complete() const;
  AudioState lowest_requested_state() const;
  IoStatus request_node_state(AudioNodeId node, AudioState next) const;
  IoStatus raise_state(AudioState next);
  IoStatus lower_state(AudioState next);

  const ChainSwitchingOrders order_;
  u32 client_ = 0;  // number that identifies this chain among the clients of its nodes
  AudioState state_ = AudioState::idle, requested_ = AudioState::idle;
  bool is_changing_ = false;      // while the state changes, other requests are refused
  ClientPowerRequest request_{};  // the current request; the host can read it as a property
  u32 is_powered_manually_ = 0, runs_manually_ = 0, is_enabled_ = 0;
};
