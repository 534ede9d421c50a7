// The host's side of haptic feedback: loads waveforms and requests taps.
#pragma once
#include "host/hub/audio.h"
#include "hub/audio/assets/protocol.h"

namespace host {

class HubHaptics {
 public:
  explicit HubHaptics(HubDriver& driver) : audio_(driver), service_(driver.service("bev-audio")) {}

  IoStatus load(u32 node, std::span<const std::byte> asset);
  IoStatus load_waveform(u16 id, std::span<const s16> samples, u32 node = 'bhap');
  // Loads a sequence of register writes for the amplifier.
  IoStatus load_sequence(u16 id, std::span<const u32> words, u16 version = 0);

  IoStatus load_firmware(std::span<const std::byte> image);  // loads the firmware of the audio processor

  IoStatus power(u32 state) { return audio_.power('aohp', state); }
  IoStatus play(const ClientPlayHapticRequest& request);
  // Plays on the amplifier's second channel, which drives the motor.
  IoStatus tap(u32 asset, double gain = 1);

 private:
  HubAudio audio_;
  HubService& service_;
};

// Returns a packet with a waveform, for property kLoadAssetProperty of the node 'bhap'.
HubMessageData waveform_packet(u16 id, std::span<const s16> samples);

// Returns a firmware image that sets a register of the audio processor, then fills a range of its memory, and sets the
// register again.
HubMessageData audio_processor_firmware();

// Returns the waveform for a short tap: some cycles of a tone that fades in and out.
std::vector<s16> tap_waveform(double frequency, u32 cycles);

}  // namespace host
