// What the audio service and its host exchange.
#pragma once
#include "common/types.h"

enum AudioProperty : u32 {
  kControllerId = 100,
  kNodeCount,
  kClientManagerCount,
  kFirmwareVersion,  // texts
  kFirmwareBuildInfo,
  kPlatformName,
  kVoiceListener,
  kRevision,
  kClientManagerList,
  kNodeIndexInfo,
  kExposureListener,
  kProviderListener,
};
enum AudioCommand : u32 { kNodeCommand = 32, kHapticSignal = 33, kPowerRequest = 37, kHapticRequest = 38 };
constexpr u16 kAudioReport = 238, kAudioHistoryReport = 32;

// Asks a chain for a state.
struct [[gnu::packed]] ClientPowerRequest {
  u32 chain;
  u32 sequence;
  u8 reserved[12];
  u32 state;
  u32 parameter;
  u32 zero;
  u64 completion, context;  // of callers inside the image
};
static_assert(sizeof(ClientPowerRequest) == 48);

enum class AudioPacketKind : u32 { samples = 1, wake = 2, history = 5 };

struct [[gnu::packed]] AudioPacket {
  u32 source;
  AudioPacketKind kind;  // in a command: which one
  u32 sequence;
  u32 flags;
  u64 time;      // microseconds
  u32 checksum;  // of the samples, as 32-bit words
  u32 length;    // with this header
  u32 report_length;
};
static_assert(sizeof(AudioPacket) == 36);

// In front of the packet in a report.
struct [[gnu::packed]] AudioStreamPosition {
  u64 time;
  u64 position;  // in bytes
  u32 length;    // with the packet
};
static_assert(sizeof(AudioStreamPosition) == 20);

// A node command is a packet whose kind is kFirstNodeCommand + one of these.
constexpr u32 kFirstNodeCommand = 0xC300'0000;
enum class NodeCommand : u32 { ping, identify, attach, detach, get_property, set_property };
