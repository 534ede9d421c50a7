// Requests to the haptics manager, and from the manager to the audio service. Gains that scale other gains have 16
// fractional bits. Channel 0 drives the motor; it is channel 1 of the audio service, which has the key 16. Channel 1
// drives the speaker.
#pragma once
#include "common/types.h"

constexpr u32 kHapticChannelCount = 2;
constexpr u32 kNoAsset = 0xFFFF'FFFF;

// Clients of the haptics manager. There is a third client number, which is unused.
enum HapticsClient : u32 { kHapticsHost = 0, kHapticsDetent = 1, kHapticsClientCount = 3 };
// Both commands succeed as soon as the request is accepted. It is dropped if the host plays a waveform with
// kHapticRequest (hub/audio/protocol.h) at the same time.
enum HapticsCommand : u32 { kPlayDetent = 32, kPlayAsset = 33 };
enum HapticsProperty : u32 {
  kHapticsVerbose = 40,
  // Two HapticChannelSettings, from which detents select one. Until the host has set them, kPlayDetent fails with
  // `not_ready`, so the rotary input does not click. For its clicks, the gains are multiplied with up to 0.01 for the
  // motor, and up to 0.32 for the speaker, so the motor needs a high gain.
  kChannelSettings = 208,
  kAmplifiers = 209,  // for each channel: state (0: off), number of requests that need it, channel; all u32
  kFirstPolicyValue = 210,
  kSecondPolicyValue = 211,
  kGainOverride = 212,
  kPowerDownDelay = 213,  // u32 channel, u32 milliseconds that it stays on after playing
};

struct [[gnu::packed]] PlayAssetRequest {
  u32 client;
  u32 id;                          // identifier of the request; only the low 28 bits are used
  u64 time;                        // in microseconds; only for logs
  s32 gains[kHapticChannelCount];  // if 0 or negative, the channel is not played
  u32 assets[kHapticChannelCount];
  u16 silence[kHapticChannelCount];  // silence before the asset, in frames at 48 kHz
  u32 priority;
};
static_assert(sizeof(PlayAssetRequest) == 40);

struct [[gnu::packed]] PlayDetentRequest {
  u32 client;
  u32 id;
  u64 time;
  u32 settings;                     // index in the records of kChannelSettings
  u32 scales[kHapticChannelCount];  // multiplied with the settings' gains
  u32 unused;
};
static_assert(sizeof(PlayDetentRequest) == 32);

struct [[gnu::packed]] HapticChannelSettings {
  u32 unused;
  s32 gains[kHapticChannelCount];
  u32 assets[kHapticChannelCount];
  u16 silence[kHapticChannelCount];
  u32 priority;
};
static_assert(sizeof(HapticChannelSettings) == 28);
