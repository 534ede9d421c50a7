// What others ask of the haptics manager, and what it asks of the audio service. Gains have 16 bits of fraction where they
// scale others; times are microseconds.
#pragma once
#include "common/types.h"

constexpr u32 kHapticChannels = 2;
constexpr u32 kNoAsset = 0xFFFF'FFFF;

enum HapticsClient : u32 { kHapticsHost = 0, kHapticsDetent = 1, kHapticsClients = 3 };  // one is not used
enum HapticsCommand : u32 { kPlayDetent = 32, kPlayAsset = 33 };
enum HapticsProperty : u32 {
  kHapticsVerbose = 40,
  kChannelSettings = 208,  // two of them, which detents choose from
  kAmplifiers = 209,
  kGainOverride = 212,
  kPowerDownDelay = 213,
};

struct [[gnu::packed]] PlayAssetRequest {
  u32 client;
  u32 id;  // 28 bits
  u64 time;
  s32 gains[kHapticChannels];  // below 1: not played
  u32 assets[kHapticChannels];
  u16 silence[kHapticChannels];  // before it
  u32 priority;
};
static_assert(sizeof(PlayAssetRequest) == 40);

struct [[gnu::packed]] PlayDetentRequest {
  u32 client;
  u32 id;
  u64 time;
  u32 settings;                 // which
  u32 scales[kHapticChannels];  // of the settings' gains
  u32 unused;
};
static_assert(sizeof(PlayDetentRequest) == 32);

struct [[gnu::packed]] HapticChannelSettings {
  u32 unused;
  s32 gains[kHapticChannels];
  u32 assets[kHapticChannels];
  u16 silence[kHapticChannels];
  u32 priority;
};
static_assert(sizeof(HapticChannelSettings) == 28);

// Commands of the audio service. It completes each that it has accepted once, on whatever thread.
constexpr u32 kAudioAmplifierEvent = 37, kAudioPlay = 38, kFromHaptics = 'bvhp';

enum AmplifierEvent : u32 { kPowerUp = 'pwrd', kGoIdle = 'idle' };

struct AudioAmplifierEvent {
  u32 tag = kFromHaptics;
  u32 sequence;
  u64 time;
  u32 selector;  // of the amplifier
  AmplifierEvent event;
  u32 kind = 2;
  u32 unused = 0;
  void (*completion)(u32 status, const AudioAmplifierEvent& message);
  void* context;
};
static_assert(sizeof(AudioAmplifierEvent) == 48);

struct AudioPlay {
  struct Entry {
    bool operator==(const Entry&) const = default;

    u32 selector, asset, silence;
    s32 gain;
  };
  // Only as many entries are sent as there are.
  static constexpr u64 size(u32 entries) { return 48 + entries * sizeof(Entry); }

  u32 tag = kFromHaptics;
  u32 request;
  u64 time;
  u32 target = ~0u;
  u32 unused = 0;
  void (*completion)(u32 status, const AudioPlay& message);
  void* context;
  u32 count = 0;
  Entry entries[kHapticChannels];
  u32 end = 0;
};
static_assert(sizeof(AudioPlay) == AudioPlay::size(kHapticChannels));
