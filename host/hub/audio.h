// The host's side of the audio service: switches chains on and off, reads and sets properties of nodes, and receives
// sound.
#pragma once
#include "host/hub/driver.h"
#include "hub/audio/protocol.h"

namespace host {

struct RecordedSound {
  AudioStreamPosition stream;  // position of the last sample
  AudioPacket packet;
  std::vector<s16> samples;
};

// Returns the payload of a node command.
HubMessageData node_command(NodeCommand command, std::span<const u32> words,
                            std::span<const std::byte> data = {});

// Only the object that was created last receives sounds. A HubHaptics also contains one, so it must be created before.
class HubAudio {
 public:
  explicit HubAudio(HubDriver& driver);

  IoStatus power(u32 chain, u32 state);  // both parameters are four-character codes
  HubAnswer command(NodeCommand command, std::span<const u32> words, std::span<const std::byte> data = {},
                    u32 max_answer_size = 0);  // must be set for answers that are too long for a packet
  HubAnswer property(u32 node, u32 id, u32 max_answer_size = 0);  // returns the value without its size
  IoStatus set(u32 node, u32 id, std::span<const std::byte> value);
  template <typename T>
  requires std::is_trivially_copyable_v<T> IoStatus set(u32 node, u32 id, const T& value) {
    return set(node, id, bytes_of(value));
  }

  std::vector<RecordedSound> sounds;
  std::vector<s16> history;  // sound from before the host started to listen
  // If this function is set, it receives all sounds, which are then not stored.
  std::function<void(const RecordedSound& sound)> on_sound;
  std::vector<AudioPacket> wakes;  // reports that a node has started to record without a request of the host

 private:
  void handle_report(const HubReport& report);

  HubService& service_;
  u32 sequence_ = 0;
};

}  // namespace host
