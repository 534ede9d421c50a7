// A chain powers the nodes of one road through the graph together, a step at a time, as its client asks.
#pragma once
// needs: hub/audio/graph/chain_by_hand.cpp
#include "hub/audio/graph/node.h"
#include "hub/audio/protocol.h"

// Only so that this does not compile.
void a_chain_has_no_place_in_a_chain();
void a_node_stands_once_in_a_sequence();
void a_chain_has_the_same_nodes_in_every_order();

// Some nodes in an order.
class AudioSequence {
 public:
  consteval AudioSequence(std::initializer_list<AudioPlace> places) : count_(places.size()) {
    for (u32 i = 0; i < count_; ++i) {
      places_[i] = places.begin()[i];
      if (std::ranges::find(kAudioChains, places_[i]) != std::end(kAudioChains))
        a_chain_has_no_place_in_a_chain();
      if (std::ranges::count(places, places_[i]) != 1) a_node_stands_once_in_a_sequence();
    }
  }
  constexpr auto begin() const { return places_.begin(); }
  constexpr auto end() const { return places_.begin() + count_; }
  constexpr u32 size() const { return count_; }

 private:
  std::array<AudioPlace, 7> places_{};
  u32 count_;
};

// All three of the same nodes
struct ChainOrder {
  AudioSequence up, down;
  AudioSequence listed = up;  // as the host is told of them
};

class AudioChain : public AudioNodeBase {
 public:
  constexpr explicit AudioChain(const ChainOrder& order) : order_(order) {
    for (const AudioSequence& other : {order.down, order.listed})
      if (!checkIfInNodeSet(other) || other.size() != order.up.size())
        a_chain_has_the_same_nodes_in_every_order();
  }

  IoStatus init(RunLoop&) override;
  // Whether all nodes of the sequence are the chain's.
  constexpr bool checkIfInNodeSet(const AudioSequence& sequence) const {
    return std::ranges::all_of(sequence, [this](AudioPlace place) {
      return std::ranges::find(order_.up, place) != order_.up.end();
    });
  }

  // Up: if a node fails, those before it go back, and the chain stays at the last state that all of them have reached.
  // Down: every node is asked, whatever the others answer, so that none keeps another awake. One that fails is asked
  // again with each further step; the status tells whether all have arrived.
  IoStatus request_state(AudioState wanted);
  AudioState state() const { return state_; }
  bool is_between_states() const { return state_ != requested_; }
  IoStatus checkNodesReady(AudioState next) const;
  // For a road that is stuck: also those who share its nodes have to ask again.
  IoStatus forceResetNodes();

  static AudioChain* find(u32 identifier);  // null: there is none
  // What its clients ask for. Those inside the image may have a function called.
  IoStatus request_power(const ClientPowerRequest& request);
  virtual IoStatus play(const ClientPlayHapticRequest&) { return IoStatus::unsupported; }

  // All of its nodes by the host's hand, apart from what the chain wishes: all of them or none.
  IoStatus powerEnable(bool on);
  IoStatus io_enable(bool on);
  bool allNodesPowerChangeAllowed(bool enable) const;
  bool allNodesReadyForIO() const;
  IoStatus setNodesEnable(u8 value);
  void setNodeFlag(u8 value) const;

  // Then the microphone hears the watch itself.
  static bool is_any_output_powered();

 protected:
  ~AudioChain() = default;
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

  virtual IoStatus follow(const ClientPowerRequest& request);

  // What the log says of a node that fails a step, in the words of this kind of chain.
  virtual void log_failed_step(const AudioNodeRecord& node, AudioState next, IoStatus status) const;
  // With the node's name in front of the call.
  static void log_failed_call(const AudioNodeRecord& node, const char* call, IoStatus status);

 private:
  IoStatus setPowerRequest(const ClientPowerRequest& request);
  static IoStatus set_state(AudioNodeBase& node, Bytes data);
  IoStatus set_powered(const u32& on);
  IoStatus setRunning(const u32& on);
  IoStatus setEnable(const u32& value);
  static IoStatus get_node_list(const AudioNodeBase& node, Writer& out);

  bool is_complete() const;
  AudioState lowest_wish() const;
  IoStatus ask(AudioPlace node, AudioState next) const;
  IoStatus climb(AudioState next);
  IoStatus descend(AudioState next);

  const ChainOrder order_;
  u32 client_ = 0;  // as which its nodes know it
  AudioState state_ = AudioState::idle, requested_ = AudioState::idle;
  bool is_moving_ = false;        // a node may wait for its hardware, and others ask meanwhile
  ClientPowerRequest request_{};  // that is being followed, as the host may see it
  u32 is_powered_by_hand_ = 0, runs_by_hand_ = 0, is_enabled_ = 0;
};
