// The host's driver of the DMA shim firmware: shared memory, devices, and streams of buffers.
//
//   soc::ShimBoard board(chip);
//   host::ShimDriver shims(session);
//   shims.set_up(shims.create_configuration({{kMca, 1}, {kUart, 1}}));
//   auto& tone = shims.endpoint(40);
//   tone.configure({.address = codec, .size = 256, .trigger = 64, .limit = 128});
//   const u32 tag = tone.enqueue({.ranges = {{samples.address, 4096}}});
//   tone.wait(tag).times ...
#pragma once
#include <map>
#include <optional>

#include "dmashim/protocol.h"
#include "host/session.h"
#include "soc/dmashim/board.h"

namespace host {

// Thrown when the firmware refuses a request.
class ShimError : public std::runtime_error {
 public:
  ShimError(u32 error, u32 data);
  const u32 error;  // a RequestError
  const u32 data;
};

struct ShimBuffer {
  struct Range {  // a range of physical memory
    u64 address;
    u32 length;
  };
  std::vector<Range> ranges;
  bool repeat = false;
};

struct ShimCompletion {
  u32 bytes;
  BufferTimestamps times;
};

class ShimDriver;

// The data stream in one direction of a device.
class ShimStream {
 public:
  ShimStream(ShimDriver& driver, u32 index) : index(index), driver_(driver) {}

  void configure(const FifoConfiguration& configuration);
  // Returns the buffer's tag. Tags are used in turn, so that a buffer's completion remains available while the next
  // buffers are enqueued.
  u32 enqueue(const ShimBuffer& buffer, bool accept_again = false);
  const ShimCompletion& wait(u32 tag, soc::Time timeout = soc::kSecond);
  bool is_complete(u32 tag) const { return completions_.contains(tag); }

  struct Progress {
    u32 tag;  // 0: no buffer is in progress
    u32 bytes;
  };
  Progress query_progress();
  void pause();
  void resume();
  // Stops the stream. Returns the completion of every open buffer by its tag.
  std::map<u32, ShimCompletion> stop();

  const u32 index;

 private:
  friend class ShimDriver;
  void complete(HostMessage message);
  u32 choose_tag();  // chooses the next tag that no unfinished buffer has

  ShimDriver& driver_;
  // The unfinished buffers: maps the tag of each buffer to the position of its descriptor in the segment list, in units
  // of kSegmentUnitSize bytes.
  std::map<u32, u32> open_;
  std::map<u32, ShimCompletion> completions_;
  u32 last_tag_ = 0;
  bool stopped_ = false;
  std::optional<u32> configuration_unit_;
};

class ShimDriver {
 public:
  static constexpr u32 kSegmentListUnitCapacity = 16384, kResponseSlotCount = kEndpointCount * kMaxTag;

  explicit ShimDriver(Session& session);

  // The configuration that the firmware needs before the first stream.
  struct Configuration {
    ShimSetup shims[kShimCount];
    MmioWindow windows[kMmioMapEntryCount];
    DeviceCount devices[kDeviceTypeCount];
  };
  static Configuration create_configuration(std::initializer_list<std::pair<DeviceType, u32>> devices);
  void set_up(const Configuration& shims) {
    send_configuration(shims);
    share_memory();
  }
  void send_configuration(const Configuration& shims);
  void share_memory();

  void set(u32 page_parameter, const Buffer& memory, u32 count, u32 endpoint = kControlEndpoint);
  void set_parameter(u32 parameter, u32 value, u32 endpoint = kControlEndpoint);
  u32 version();
  ShimStream& endpoint(u32 index) { return streams_.try_emplace(index, *this, index).first->second; }
  ShimStatistics statistics();
  void reset_statistics();

  // Sends any message, even an invalid one, and returns the answer. The firmware does not answer every message.
  std::optional<HostMessage> request(HostMessage message, soc::Time timeout = 10 * soc::kMillisecond);

  Session& session;

 private:
  friend class ShimStream;
  HostMessage execute(HostMessage message);  // throws ShimError if the firmware refuses
  void receive(HostMessage message);
  u32 allocate_segment_list_units(u32 count);
  void release_segment_list_units(u32 first) { used_units_.erase(first); }

  std::map<u32, ShimStream> streams_;
  std::optional<HostMessage> answer_;
  Buffer segments_, responses_, statistics_;
  // Used units of the segment list: maps the first unit of each range to the number of units.
  std::map<u32, u32> used_units_;
};

}  // namespace host
