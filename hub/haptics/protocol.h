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
