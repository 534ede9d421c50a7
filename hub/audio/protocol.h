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
enum AudioCommand : u32 {
  kNodeCommand = 32,
  kHapticSignal,
  kUnusedCommand1,
  kUnusedCommand2,
  kUnusedCommand3,
  kPowerRequest,
  kHapticRequest,
};
constexpr u16 kAudioReport = 238, kAudioHistoryReport = 32;

enum AudioChainProperty : u32 { kChainState = 200, kChainRequestedState, kPowerRequests, kChainNodes };

// Asks a chain for a state. Who is inside the image may have a function called, once, on the audio run loop.
struct ClientPowerRequest {
  u32 chain;
  u32 sequence;
  u64 time;
  u32 amplifier;  // that it is for, where a chain has several; 0: none of them
  u32 state;
  u32 parameter;
  u32 zero;
  void (*completion)(u32 status, const ClientPowerRequest& request);
  void* context;
};
static_assert(sizeof(ClientPowerRequest) == 48);

// Has waveforms played, one for each amplifier. Only as many entries are sent as there are.
struct ClientPlayHapticRequest {
  struct Entry {
    bool operator==(const Entry&) const = default;

    u32 amplifier, asset;
    u32 start;  // frames of silence before it
    s32 gain;   // 16 bits of fraction
  };
  static constexpr u32 kMostEntries = 2, kUntilTheEnd = ~0u;
  static constexpr u64 size(u32 entries) { return entries ? 44 + entries * sizeof(Entry) : 48; }

  u32 chain;
  u32 request;
  u64 time;
  u32 duration = kUntilTheEnd;  // frames
  u32 sequence;
  void (*completion)(u32 status, const ClientPlayHapticRequest& request);
  void* context;
  u32 count;
  Entry entries[kMostEntries];
  u32 end;
};
static_assert(sizeof(ClientPlayHapticRequest) == 80);
// Of who takes the microphone's samples inside the image, and of the chains of the microphone.
constexpr u32 kListenerRegistration = 202, kChannelControl = 301, kStreamFormat = 302;

// Properties of who gives the samples, and of the chain.
constexpr u32 kPrepareToPlay = 206, kPlayRequest = 300;
// A request names the channels by keys.
constexpr u32 channelKey(u32 index) { return index == 0 ? 1 : index == 1 ? 16 : 0; }
constexpr u32 channelIndexForKey(u32 key) {
  return key == channelKey(0) ? 0 : key == channelKey(1) ? 1 : ~0u;
}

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
enum class NodeCommand : u32 {
  ping,
  identify,
  attach,
  detach,
  get_property,
  set_property,
  access_register,
  debug,
  handle_event,  // a number, a size, and what belongs to it
};
constexpr u32 kShutdownEvent = 0;  // with a byte: 0, or how the system goes on without this processor

// The address follows, of 1, 2, 4 or 8 bytes, then the size of the data, and to write them the data.
struct [[gnu::packed]] RegisterAccess {
  u32 node;
  u8 address_size;
  u8 unused;
  u8 is_write;
  u32 unused_too;
};
static_assert(sizeof(RegisterAccess) == 11);
