// A chain powers the nodes of one road through the graph together, a step at a time, as its client asks.
#pragma once
#include "hub/audio/graph/node.h"
#include "hub/audio/protocol.h"

void a_chain_has_no_place_in_a_chain();  // only so that this does not compile

// Some nodes in an order.
class AudioSequence {
 public:
  consteval AudioSequence(std::initializer_list<AudioPlace> places) : count_(places.size()) {
    for (u32 i = 0; i < count_; ++i) {
      places_[i] = places.begin()[i];
      if (std::ranges::find(kAudioChains, places_[i]) != std::end(kAudioChains))
        a_chain_has_no_place_in_a_chain();
    }
  }
  auto begin() const { return places_.begin(); }
  auto end() const { return places_.begin() + count_; }
  u32 size() const { return count_; }

 private:
  std::array<AudioPlace, 7> places_{};
  u32 count_;
};

struct ChainOrder {
  AudioSequence up, down;
};

class AudioChain : public AudioNodeBase {
 public:
  constexpr explicit AudioChain(const ChainOrder& order) : order_(order) {}

  IoStatus init(RunLoop&) override;

  // Up: if a node fails, those before it go back, and the chain stays at the last state that all of them have reached.
  // Down: every node is asked, whatever the others answer, so that none keeps another awake. One that fails is asked
  // again with each further step; the status tells whether all have arrived.
  IoStatus requestState(AudioState wanted);
  // For a road that is stuck: also those who share its nodes have to ask again.
  IoStatus forceReset();
  AudioState state() const { return state_; }

  static AudioChain* find(u32 identifier);  // null: there is none
  // What its clients ask for. Those inside the image may have a function called.
  virtual IoStatus requestPower(const ClientPowerRequest& request);
  virtual IoStatus play(const ClientPlayHapticRequest&) { return IoStatus::unsupported; }

  // Then the microphone hears the watch itself.
  static bool is_any_output_powered();

 protected:
  ~AudioChain() = default;
  static const NodeProperties kProperties;
  const NodeProperties& properties() const override { return kProperties; }

 private:
  IoStatus setPowerRequest(const ClientPowerRequest& request);
  AudioState requested_state() const { return state_; }
  static IoStatus get_node_list(const AudioNodeBase& node, Writer& out);
  bool is_complete() const;
  IoStatus climb(AudioState next);
  IoStatus descend(AudioState next);

  const ChainOrder order_;
  u32 client_ = 0;  // as which its nodes know it
  AudioState state_ = AudioState::idle;
  bool is_moving_ = false;  // a node may wait for its hardware, and others ask meanwhile
  ClientPowerRequest request_{};
};
