// The protocol between the host and this firmware: 8-byte messages over one mailbox endpoint, which refer to records in
// memory provided by the host. To transfer data, the host
//
// 1. sets the pages and sizes of kMmioMap..., kShimSetup..., kDeviceSetup... and kSegmentList... (ControlParameter), in
//    any order,
// 2. configures the FIFO of a DMA endpoint (kConfigure),
// 3. enqueues buffers at this endpoint (kEnqueue), and receives a kComplete for each of them, in the same order.
//
// The firmware answers each request once. Exceptions: requests to endpoints that do not exist, and kGetValue and
// kSetParameter at a DMA endpoint, get no answer. At most 64 requests may be unanswered at a time. Otherwise, the
// firmware can stop with "MBI queue overflow". If the host does not read its messages, the firmware soon processes no
// further requests, but continues to transfer the buffers that it has.
//
// To avoid gaps in a stream, the host must enqueue the next buffer before the current one is complete. If an endpoint
// has no buffer, a transmitting device gets no data, and the data of a receiving device are lost as soon as the FIFO is
// full. The firmware does not report this.
//
// The last buffer of a transmission is complete when the device has taken all data from the FIFO. If the data end with
// a part of a sample, this only occurs after the host has enqueued another buffer or stopped the stream.
//
// If the coprocessor sleeps during a transmission, the bytes in the FIFO are lost, except in the always-on shims. The
// transmission continues after the sleep, and kComplete counts the lost bytes, too. If the FIFO contains a part of a
// sample, the device receives all later samples shifted, and the last buffer is only complete when the host stops the
// stream. This occurs
// - after each sleep, if the FIFO's fill level splits a sample (see FifoConfiguration::limit),
// - rarely, if the sleep begins shortly after a kEnqueue, or if the stream was paused at that time.
// To avoid all this, the host has to wait until the device has received everything, or stop the stream, before it
// requests the sleep.
//
// A sleep also discards received bytes that are still in the FIFO, with the same exception. These can be bytes that
// arrived long before, if there were fewer than FifoConfiguration::trigger. A kQuery immediately before the sleep moves
// them to the buffer.
//
// Once configured, a FIFO receives data even while its endpoint has no buffers, so each recording begins with old data.
// To discard them, the host sends kStop immediately before the first kEnqueue. Only the always-on shims discard old
// data themselves.
#pragma once
#include "common/fields.h"

constexpr u32 kShimMailboxEndpoint = 32;

union HostMessage {
  u64 word = 0;
  Field64<0, 7> endpoint;
  Field64<8, 15> tag;  // chosen by the host; returned in the reply
  Field64<16, 23> opcode;
  Field64<24, 31> parameter;
  Field64<32, 63> data;

  // kEnqueue: accept buffers again after some were refused because there were too many.
  Bit64<25> accept_again;
  // kEnqueue: transfer the buffer again and again until the stream is stopped. Then kComplete and
  // BufferTimestamps describe only the last repetition. A transmission should have at least two repeated buffers: with
  // a single one, the FIFO runs empty after each repetition, and there is a gap unless the firmware refills it in time.
  Bit64<26> repeat;
};

inline HostMessage host_message(u32 endpoint, u32 tag, u32 opcode, u32 parameter = 0, u32 data = 0) {
  HostMessage message;
  message.endpoint = endpoint;
  message.tag = tag;
  message.opcode = opcode;
  message.parameter = parameter;
  message.data = data;
  return message;
}

enum Opcode : u32 {
  kPing = 1,
  kGetValue = 2,      // only to the control endpoint, with parameter 0: returns kProtocolVersion
  kSetParameter = 3,  // data: the value
  // Requests to DMA endpoints
  kConfigure = 5,  // data: position of a FifoConfiguration in the segment list
  kEnqueue = 6,    // data: position of a BufferDescriptor in the segment list; also resumes a paused endpoint
  kQuery = 7,      // the answer is a kBufferPositionReply
  // Ends the stream and empties the FIFO. After the acknowledgement, the host receives a kComplete for each unfinished
  // buffer, or a single one with parameter 0 if there is none. The host should wait for the last of these before it
  // sends kConfigure, because the firmware may refuse an earlier one with kWrongState.
  kStop = 8,
  // During a pause, a receiving FIFO continues to fill up. When it is full, further data are lost.
  kPause = 9,
  // Refused with kWrongState if the endpoint has no buffers any more: a kQuery during the pause can complete the last
  // one.
  kResume = 10,
  // Requests to the statistics endpoint
  kResetStatistics = 15,
  kWriteStatistics = 16,  // acknowledged even if the host has not set any memory for the statistics
  // Replies
  kAcknowledge = 101,  // data: the request's opcode
  kError = 102,        // parameter: a RequestError
  kValueReply = 103,
  // Parameter kBufferCompleteParameter: the firmware no longer uses the buffer with this tag; data: number of bytes
  // transferred.
  // Parameter 0: the host has stopped an endpoint that had no buffers.
  kComplete = 104,
  // Parameter: tag of the buffer in progress, or 0 if there is none or it is unknown; data: bytes transferred.
  // During a transmission, it is unknown while the FIFO contains bytes of a buffer or page that has been copied
  // completely. So it is never known for buffers that are not longer than FifoConfiguration::limit.
  kBufferPositionReply = 105,
};
constexpr u32 kBufferCompleteParameter = 0x80;
constexpr u32 kProtocolVersion = 9;

enum RequestError : u32 {
  kUnknownEndpoint = 1,  // not used
  kUnsupported = 2,
  kBadParameter = 3,  // also for a FIFO whose shim has too little memory or is not described yet
  kMissingTag = 4,    // kEnqueue needs a tag
  kWrongState = 5,    // data: the endpoint's current EndpointState, in which the request is not allowed
  // The endpoint already has 31 buffers. It refuses all further ones until a request has HostMessage::accept_again set,
  // so that no buffer of a sequence is left out.
  kNoFreeBuffer = 8,
  kNoSegmentList = 9,
  kMaxRequestError = 9,
};

enum EndpointState : u32 {  // states of DMA endpoints
  kStateUninitialized,
  kStateException,  // no FIFO configuration yet
  kStateInactive,   // no buffers
  kStateActive,
  kStatePaused,
};

// Endpoint numbers. A device's transmitting endpoint has an even number, see endpoint_of_device() in device_types.h.
// The next number is its receiving endpoint.
constexpr u32 kControlEndpoint = 0, kPerfEndpoint = 3, kEndpointCount = 220;

// Parameters of the control endpoint. Addresses are numbers of 4 KB pages, sizes are in bytes. Each value can be set
// once, and the firmware uses the memory until the coprocessor is reset.
//
// The firmware writes back whole cache lines of 64 bytes. So the host must not change data in lines that contain
// responses or statistics.
enum ControlParameter : u32 {
  kSegmentListPage = 1,
  kSegmentListUnitCount = 2,
  kResponsePage = 11,  // optional: where the firmware stores the BufferTimestamps of complete buffers
  kResponseSlots = 12,
  kDumpTextPage = 15,
  kDumpTextSize = 16,
  kMmioMapPage = 26,
  kMmioMapSize = 27,
  kDeviceSetupPage = 28,
  kDeviceSetupSize = 29,
  kShimWrapperTunablesPage = 30,
  kShimWrapperTunablesSize = 31,
  kFabricTunablesPage = 32,
  kFabricTunablesSize = 33,
  kShimSetupPage = 34,
  kShimSetupSize = 35,
  kPowerRegistersPage = 36,
  kPowerRegistersSize = 37,
};
// Parameters of the statistics endpoint.
enum PerfParameter : u32 { kStatisticsPage = 13, kStatisticsSize = 14 };

// The segment list contains buffer descriptors and FIFO configurations. It is divided into units of 12 bytes, and
// messages refer to a descriptor or configuration by the number of its first unit. The host may overwrite a
// configuration after the answer to kConfigure, and a descriptor with its page entries after the buffer's kComplete.
constexpr u32 kSegmentUnitSize = 12;
constexpr u32 kMaxSegmentListUnits = 87381;

struct BufferDescriptor {
  // This flag is not supported, because pages can only be accessed by mapping them.
  static constexpr u8 kNoMappingFlag = 1;
  static constexpr u32 kSizeInUnits = 6;  // size of the descriptor in units; the page entries follow it

  u8 reserved[56];
  u8 flags;
  u8 reserved2[3];
  u32 page_count;
  u8 reserved3[8];
};
static_assert(sizeof(BufferDescriptor) == BufferDescriptor::kSizeInUnits * kSegmentUnitSize);

// Each entry must refer to memory. The firmware only checks that the entry ends within the 48-bit address range. If
// not, it skips the entry, and kComplete does not count its bytes.
struct [[gnu::packed]] PageEntry {
  u64 address;
  u32 length;  // arbitrary; may span several pages
};
static_assert(sizeof(PageEntry) == kSegmentUnitSize);

struct FifoConfiguration {
  static constexpr u32 kSizeInUnits = 2;

  u64 address;  // the address at which the shim accesses the peripheral
  u32 size;     // bytes of FIFO memory, a multiple of 4; cannot be changed later
  // The shim interrupts when the FIFO has received about `trigger` bytes from the device, or has room for as many. The
  // firmware fills the FIFO of a transmitting device with up to `limit` bytes, but at least with
  // min(trigger, size - trigger) + 4 bytes. `trigger` and `limit` must not exceed `size`, and `limit` must not be 0.
  // Many devices transfer several bytes at a time, for example a sample of each channel. For them, `trigger` must be
  // less than `size` by at least one such unit, and `limit` must not be less than a unit. Otherwise, the transfer can
  // stop:
  // - The FIFO of a transmitting device may keep an incomplete unit, and then never have enough room for an interrupt.
  // - With a lower `limit`, the FIFO of a transmitting device may never contain a complete unit.
  // - The FIFO of a receiving device may have no room for the unit with which it would reach `trigger`.
  // If a transmission continues after a sleep, the fill level must be a multiple of the unit. Otherwise, the channels
  // are swapped after the sleep.
  u32 trigger;
  u32 limit;
  u32 reserved;
};
static_assert(sizeof(FifoConfiguration) == FifoConfiguration::kSizeInUnits * kSegmentUnitSize);

// The response buffer has one slot for each endpoint and tag, so unfinished buffers of an endpoint need different tags
// from 1 to kMaxTag.
constexpr u32 kMaxTag = 32;
constexpr u32 kMaxResponseSlots = 65536;
constexpr u32 response_slot_index(u32 endpoint, u32 tag) { return endpoint * kMaxTag + tag - 1; }

struct BufferTimestamps {  // in timebase ticks
  u64 enqueued;
  // When the last byte was copied from or to memory. During a transmission, the end of the data is then still in the
  // FIFO. The last buffer's kComplete follows when the device has taken it. But if another buffer follows, kComplete
  // comes earlier, and a kStop directly after it discards this end.
  u64 completed;
};

// The host describes each of the kShimCount shims with a ShimSetup.
constexpr u32 kShimCount = 5;
// Always-on shims keep their power while the coprocessor sleeps.
constexpr bool is_always_on(u32 shim) { return shim >= 3; }
struct ShimSetup {
  u64 address;  // address of the shim's registers; 0: keep the present one
  u64 size;
  // Interrupt lines. If a channel is unavailable or times out, the firmware writes a crash log that names the channel,
  // and stops. All streams end, and the host has to restart the image and set it up again.
  u32 unavailable_line;
  u32 timeout_line;
  u32 service_line;
  u32 fifo_memory;  // in bytes
};
static_assert(sizeof(ShimSetup) == 32);

// Location of a register window. The host's MMIO map contains one for each MmioMapIndex.
struct MmioWindow {
  u64 address;
  u64 size;
};
enum MmioMapIndex : u32 {
  kPowerManagerWindow,
  kShim4Window,
  kShim3Window,
  kFabricWindow,
  kMmioMapEntryCount
};

// The types of devices that are connected to the shims. The host sends a DeviceCount for each type. If only the image
// restarts, the host must send the same devices again: the FIFOs of missing devices would remain in the shim's memory,
// where the firmware then places other FIFOs.
enum DeviceType : u32 {
  kSpi,
  kUart,
  kMca,
  kDpa,
  kPdm,
  kAlwaysOnKrov,
  kAlwaysOnReserved,
  kAlwaysOnPdm,
  kDeviceTypeCount,
};
struct DeviceCount {
  u32 count;
  u32 first_channel;  // channel of the first device, counted within its shim
};

struct RegisterTunable {
  u32 offset;
  u32 width;  // 0: skip this entry; otherwise 4 or 8
  u64 mask;
  u64 value;
};
static_assert(sizeof(RegisterTunable) == 24);

// Durations in ticks, added up since the last reset; only `passes` and `sleeps` are counts. Entry 2n of `channels`
// belongs to the receiving direction of channel n, entry 2n + 1 to the transmitting one. The channels of all shims are
// numbered consecutively, in the order of DeviceType. Unused channels before a shim's first device are counted as well.
struct ShimStatistics {
  u64 elapsed;
  // Durations in which the firmware's main loop worked or waited. Both include interrupts, and `idle` includes sleeps.
  u64 busy;
  u64 idle;
  u64 interrupts;
  u32 passes;
  u32 sleeps;
  u64 channels[100];
};
static_assert(sizeof(ShimStatistics) == 840);
