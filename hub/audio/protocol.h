// Properties, commands and records of the audio service.
//
// Audio hardware is controlled through chains, whose nodes are switched together. Chains, nodes and power states are
// identified by four-character codes. The host requests a chain's state with kPowerRequest: 'idle' switches the chain
// off, 'pwrd' prepares it, and 'runn' starts it.
//
//   - To record sound, the host requests the state 'runn' of the chain 'lpai'. Each report (kAudioReportType) contains
//     an AudioStreamPosition, an AudioPacket and samples, which are s16 values at 16 kHz.
//     While the host sleeps, the recording continues, but only its last second is kept. The host gets it in the first
//     report after it wakes. This report has the same type, but no AudioPacket: the samples follow the
//     AudioStreamPosition, so the value at the place of AudioPacket::length does not match the report's size. After a
//     short sleep, the report repeats samples that the host already has; see AudioStreamPosition::position.
//   - To play haptic feedback, the host first connects the system management controller
//     (hub/links/system_controller/protocol.h), and loads the audio processor's firmware (property 200 of the node
//     'lpfw') and waveforms (kLoadAssetProperty of the node 'bhap'). It then requests the state 'pwrd' of the chain
//     'aohp', and sends kHapticRequest for each waveform. While it plays a waveform, the chain is in the state 'runn',
//     in which it refuses these requests with IoStatus::not_ready.
//
// The chains keep their states while the image itself sleeps, so the microphone or the amplifiers can stay on. Before
// the host puts the image to sleep, it should switch off all chains and the measurement of the sound exposure, and wait
// until the haptics manager has switched off its amplifiers (kAmplifiers in hub/haptics/protocol.h), by default 35 ms
// after the last tap.
#pragma once
#include "common/types.h"

enum AudioProperty : u32 {  // reading an unknown property succeeds, and returns a u32 with the value 0
  kControllerId = 100,
  kNodeCount,
  kClientManagerCount,
  kFirmwareVersion,  // this property and the next one are texts
  kFirmwareBuildInfo,
  kPlatformName,
  kRegisterVoiceTriggerListener,
  kRevision,
  kClientManagerList,
  kNodeIndexInfo,
  kRegisterExposureListener,
  kRegisterProviderListener,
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
constexpr u16 kAudioReportType = 238, kAudioHistoryReportType = 32;

enum AudioChainProperty : u32 { kChainState = 200, kChainRequestedState, kPowerRequests, kChainNodes };

// Requests a power state of a chain. A client inside the image can pass a callback, which is called once on the audio
// run loop.
struct ClientPowerRequest {
  u32 chain;
  u32 sequence;
  u64 time;
  u32 amplifier;  // key of the amplifier that needs power (channelKey()); 0: no particular one
  u32 state;      // a four-character code (hub/audio/graph/state.h)
  u32 parameter;
  u32 zero;
  void (*completion)(u32 status, const ClientPowerRequest& request);
  void* context;
};
static_assert(sizeof(ClientPowerRequest) == 48);

// Plays waveforms, at most one for each amplifier. The host sends only the first `count` entries.
struct ClientPlayHapticRequest {
  struct Entry {
    bool operator==(const Entry&) const = default;

    u32 amplifier, asset;
    u32 start;  // frames of silence before the waveform
    s32 gain;   // with 16 fractional bits
  };
  static constexpr u32 kMaxEntries = 2, kPlayToEnd = ~0u;
  static constexpr u64 size(u32 entries) { return entries ? 44 + entries * sizeof(Entry) : 48; }

  u32 chain;
  u32 request;
  u64 time;
  u32 duration = kPlayToEnd;  // in frames
  u32 sequence;
  void (*completion)(u32 status, const ClientPlayHapticRequest& request);
  void* context;
  u32 count;
  Entry entries[kMaxEntries];
  u32 end;
};
static_assert(sizeof(ClientPlayHapticRequest) == 80);
// Properties of a listener node and of the microphone's chains.
constexpr u32 kListenerRegistrationProperty = 202, kChannelControlProperty = 301, kStreamFormatProperty = 302;

// Properties of the player node and of its chain.
constexpr u32 kPrepareToPlayProperty = 206, kPlayRequest = 300;
// Play requests identify a channel by a key.
constexpr u32 channelKey(u32 index) { return index == 0 ? 1 : index == 1 ? 16 : 0; }
constexpr u32 channelIndexForKey(u32 key) {
  return key == channelKey(0) ? 0 : key == channelKey(1) ? 1 : ~0u;
}

enum class AudioPacketKind : u32 { samples = 1, wake = 2, history = 5 };

struct [[gnu::packed]] AudioPacket {
  u32 source;
  AudioPacketKind kind;  // in commands to a node, kFirstNodeCommand plus the command's number instead
  u32 sequence;
  u32 flags;
  u64 time;           // in microseconds
  u32 checksum;       // exclusive or of the samples' 32-bit words; 0 in history reports
  u32 length;         // of this header and the samples; in history reports, only of this header
  u32 report_length;  // of an AudioStreamPosition and the samples; only set if `kind` is `samples`
};
static_assert(sizeof(AudioPacket) == 36);

// Precedes the packet in a report, and says which part of the recording it contains.
struct [[gnu::packed]] AudioStreamPosition {
  u64 time;      // in microseconds; end of the last sample
  u64 position;  // in bytes; end of the last sample in the recording
  // Size of this structure and of the packet that follows. In history reports, the packet's header is not counted.
  u32 length;
};
static_assert(sizeof(AudioStreamPosition) == 20);

// A node command is a packet whose kind is kFirstNodeCommand plus one of these. The comment behind a command describes
// the data that follow the packet's header. AudioPacket::length is the size of both.
constexpr u32 kFirstNodeCommand = 0xC300'0000;
enum class NodeCommand : u32 {
  ping,
  identify,         // u32 index; returns the node's code
  attach,           // u32 node, u32 client
  detach,           // u32 node, u32 client
  get_property,     // u32 node, u32 property, u32 unused; returns the u32 size of the value, and the value
  set_property,     // u32 node, u32 property, u32 size of the value, value
  access_register,  // RegisterAccess and the data after it
  debug,
  handle_event,  // u32 event, u32 size of its data, data
};
// The data of the shutdown event is a byte. 0: nothing changes; other values: the amplifier enters its low-power mode,
// and its trigger pin is driven low unless bit 2 is set.
constexpr u32 kShutdownEventId = 0;

// This header is followed by the register's address (`address_size` bytes: 1, 2, 4 or 8), a u32 with the size of the
// data, and, for a write, the data itself.
struct [[gnu::packed]] RegisterAccess {
  u32 node;
  u8 address_size;
  u8 unused;
  u8 is_write;
  u32 unused2;
};
static_assert(sizeof(RegisterAccess) == 11);
