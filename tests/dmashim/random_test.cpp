// needs: images/dmashimfw
// A host that sends random requests. The firmware must neither stop nor write to memory outside the buffers.
#include <gtest/gtest.h>

#include "dmashim/device_types.h"
#include "tests/dmashim/machine.h"
#include "tests/random_interrupts.h"

namespace {
constexpr u64 kNowhere = u64{1} << 50;  // an address without memory or device

// Memory of which only some areas may be used for data; the rest must stay unchanged.
class Arena {
 public:
  static constexpr u32 kAreas = 64;

  Arena(host::Session& session, Random& random)
      : random_(random), memory_(session.memory.allocate(kAreas * 10'000)) {
    for (std::byte& byte : memory_.bytes) byte = std::byte(random_());
    u32 next = 0;
    for (Area& area : areas_) {
      area = {next + 1 + random_() % 100, random_() % 4 ? 1 + random_() % 300 : 1 + random_() % 9000};
      next = area.offset + area.length;
    }
    untouchable_ = read_untouchable();
  }

  // Returns a part of an area, often up to its end.
  PageEntry random_entry() {
    const auto [offset, length] = areas_[random_() % kAreas];
    const u32 skipped = random_() % 2 ? 0 : random_() % length, remaining = length - skipped;
    return {memory_.address + offset + skipped, random_() % 2 ? remaining : random_() % (remaining + 1)};
  }

  bool is_intact() const { return read_untouchable() == untouchable_; }

 private:
  struct Area {
    u32 offset, length;
  };

  std::vector<std::byte> read_untouchable() const {
    std::vector<std::byte> bytes(memory_.bytes.begin(), memory_.bytes.end());
    for (const auto& [offset, length] : areas_) std::fill_n(bytes.begin() + offset, length, std::byte{0});
    return bytes;
  }

  Random& random_;
  host::Buffer memory_;
  std::array<Area, kAreas> areas_;
  std::vector<std::byte> untouchable_;
};

// The segment list, to which the requests refer. Every kDistance units, it has a record: a buffer descriptor or a FIFO
// configuration, valid or invalid. Some requests refer to a unit between the starts of two records. If the firmware
// reads the data there as a buffer descriptor, it finds no memory outside the arena: the number of pages is 0 or too
// high, or the pages are empty, inside the arena, or at an address without memory (kNowhere).
class Segments {
 public:
  static constexpr u32 kDistance = 16, kSizeInUnits = 64 * kDistance,
                       kMaxPages = kDistance - BufferDescriptor::kSizeInUnits;

  Segments(host::Session& session, Random& random, Arena& arena)
      : memory(session.memory.allocate(kSizeInUnits * kSegmentUnitSize)), random_(random), arena_(arena) {}

  u32 random_unit() const {
    const u32 unit = random_() % 64 * kDistance;
    return random_() % 8 ? unit : unit + random_() % kDistance;
  }

  void change_one() {
    const u32 unit = random_() % 64 * kDistance;
    if (unit < 16 * kDistance) {
      const u32 size = random_() % 4 ? kFifo.size : random_();
      put(unit, FifoConfiguration{kNowhere | random_(), size, random_() % 300, random_() % 300, 0});
      return;
    }
    put(unit, BufferDescriptor{.page_count = random_() % (kMaxPages + 1)});
    for (u32 i = 0; i < kMaxPages; ++i) {
      PageEntry entry = arena_.random_entry();
      if (random_() % 16 == 0) entry.address |= u64{1} << (48 + random_() % 16);  // an invalid address
      put(unit + BufferDescriptor::kSizeInUnits + i, entry);
    }
  }

  bool is_intact() const { return std::ranges::equal(memory.bytes, written_); }

  const host::Buffer memory;

 private:
  template <typename Record>
  void put(u32 unit, const Record& record) {
    for (std::byte* const list : {memory.bytes.data(), written_.data()})
      std::memcpy(list + unit * kSegmentUnitSize, &record, sizeof record);
  }

  std::vector<std::byte> written_{memory.bytes.begin(), memory.bytes.end()};

  Random& random_;
  Arena& arena_;
};

HostMessage random_request(Random& random, const Segments& segments) {
  if (random() % 16 == 0) return {random() | u64{random()} << 32};
  constexpr u32 kEndpointsInUse[] = {0, 3, 20, 21, 40, 41, 42, 43, 60, 61, 140, 141, 211, 100};
  constexpr u32 kOpcodes[] = {kEnqueue, kEnqueue, kEnqueue, kEnqueue, kConfigure,
                              kQuery,   kQuery,   kPause,   kResume,  kStop};
  const u32 endpoint = kEndpointsInUse[random() % std::size(kEndpointsInUse)];
  const u32 opcode = random() % 8 ? kOpcodes[random() % std::size(kOpcodes)] : random() % 20;
  return host_message(endpoint, random() % 36, opcode, random() % 8, segments.random_unit());
}

struct Line {
  Sender sender{4, 50'000};
  soc::Peripheral receiver{.unit = 4, .rate = 50'000};
};

TEST(AnyHost, CannotStopTheFirmware) {
  BareMachine machine({{kSpi, 1}, {kUart, 1}, {kMca, 2}, {kAlwaysOnKrov, 1}, {kAlwaysOnPdm, 1}});
  auto& session = machine.session;
  auto& driver = machine.driver;
  auto& random = machine.random;
  std::array<Line, 6> lines;
  for (u32 i = 0; const auto& [shim, channel] : {std::pair{0, 0}, {1, 0}, {2, 0}, {2, 1}, {3, 0}, {4, 0}}) {
    machine.board.shims[shim].connect(soc::Shim::receive, channel, lines[i].sender);
    machine.board.shims[shim].connect(soc::Shim::transmit, channel, lines[i++].receiver);
  }

  Arena arena(session, random);
  Segments segments(session, random, arena);
  for (u32 i = 0; i < 500; ++i) segments.change_one();
  const host::Buffer responses = session.memory.allocate(kEndpointCount * kMaxTag * sizeof(BufferTimestamps)),
                     rest = session.memory.allocate(1 << 16);
  driver.set(kSegmentListPage, segments.memory, Segments::kSizeInUnits);
  driver.set(kResponsePage, responses, kEndpointCount * kMaxTag);
  for (const u32 parameter :
       {kDumpTextPage, kShimWrapperTunablesPage, kFabricTunablesPage, kPowerRegistersPage})
    driver.set(parameter, rest, 24);
  driver.set(kStatisticsPage, rest, 100, kPerfEndpoint);

  std::vector<u32> lines_of_shims;
  for (u32 shim = 0; shim < kShimCount; ++shim)
    for (const u32 line :
         {soc::ShimBoard::interrupt_lines(shim).service, soc::ShimBoard::interrupt_lines(shim).timeout})
      lines_of_shims.push_back(line);

  for (u32 step = 0; step < 3000; ++step) {
    SCOPED_TRACE(step);
    if (random() % 32 == 0) toggle_lines_randomly(machine.chip, lines_of_shims, random);
    if (random() % 4 == 0) segments.change_one();
    driver.request(random_request(random, segments), 20 * soc::kMicrosecond);
    if (random() % 4 == 0) session.run_for(random() % (400 * soc::kMicrosecond));
    if (step % 500 == 0) {
      ASSERT_TRUE(arena.is_intact());
    }
  }
  for (const u32 endpoint : {20, 21, 40, 41, 42, 43, 60, 61, 140, 141, 211}) {
    driver.request(host_message(endpoint, 0, kStop));
    session.run_for(soc::kMillisecond);
    const auto answer = driver.request(host_message(endpoint, 9, kQuery));
    ASSERT_TRUE(answer) << endpoint;
    const bool was_configured = answer->opcode != kError;
    EXPECT_EQ(answer->word, was_configured
                                ? host_message(endpoint, 9, kBufferPositionReply).word
                                : host_message(endpoint, 9, kError, kWrongState, kStateException).word)
        << endpoint;
  }
  EXPECT_TRUE(arena.is_intact());
  EXPECT_TRUE(segments.is_intact());
  const std::vector<std::byte> untouched(rest.bytes.begin() + 100, rest.bytes.end());
  EXPECT_EQ(untouched, std::vector<std::byte>(untouched.size()));
}
// Sometimes replaces a field by a value at or beyond the limits.
template <typename Field>
void corrupt(Random& random, Field& field, std::initializer_list<std::type_identity_t<Field>> edges) {
  if (random() % 8 == 0) field = edges.begin()[random() % edges.size()];
}

host::ShimDriver::Configuration corrupted(Random& random, host::ShimDriver::Configuration shims) {
  for (ShimSetup& shim : shims.shims) {
    corrupt(random, shim.address, {0, 1, shim.address + 4, kNowhere, ~u64{0}});
    corrupt(random, shim.size, {0, 8, 0xFD000, u64{1} << 40, ~u64{0}});
    for (u32* const line : {&shim.service_line, &shim.timeout_line, &shim.unavailable_line})
      corrupt(random, *line, {127, 128, 0x3FF, ~0u});
    corrupt(random, shim.fifo_memory, {0, 3, 255, ~0u});
  }
  for (MmioWindow& window : shims.windows) {
    corrupt(random, window.address, {0, 1, window.address + 4, kNowhere, ~u64{0}});
    corrupt(random, window.size, {0, 3, 8, u64{1} << 40, ~u64{0}});
  }
  for (DeviceCount& devices : shims.devices) {
    corrupt(random, devices.count, {0, 5, 20, 33, ~0u});
    corrupt(random, devices.first_channel, {0, 1, 3, 31, 32, 64, ~0u});
  }
  return shims;
}

TEST(AnyHost, CannotCrashTheFirmwareWithAWrongHardwareDescription) {
  Random random;
  u32 configured = 0, refused = 0;
  for (u32 round = 0; round < 30; ++round) {
    SCOPED_TRACE(round);
    host::ShimMachine machine;
    host::ShimDriver& driver = machine.driver;
    machine.session.boot();
    const auto good = host::ShimDriver::create_configuration(
        {{kSpi, 2}, {kUart, 2}, {kMca, 3}, {kDpa, 2}, {kAlwaysOnKrov, 2}});
    driver.send_configuration(corrupted(random, good));
    driver.share_memory();
    const host::Buffer memory = machine.session.memory.allocate(1000);
    for (u32 endpoint = 4; endpoint < kEndpointCount; ++endpoint) {
      if (!driver.request(host_message(endpoint, 0, kPing), 20 * soc::kMicrosecond)) continue;
      auto& stream = driver.endpoint(endpoint);
      try {
        stream.configure(kFifo);
        stream.enqueue({.ranges = {{memory.address, 1000}}});
        ++configured;
      } catch (const host::ShimError&) {
        ++refused;
      }
    }
    machine.session.run_for(soc::kMillisecond);
    EXPECT_EQ(driver.version(), kProtocolVersion);
  }
  EXPECT_GT(configured, 100u);
  EXPECT_GT(refused, 100u);
}
}  // namespace
