// needs: images/gpufw
// The host writes random data into the shared memory at random times. The firmware must continue or stop with a reason,
// but never use an address without memory.
#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "host/gpu/machine.h"

namespace {
using soc::kMicrosecond;

class MemoryCorrupter {
 public:
  MemoryCorrupter(std::span<std::byte> memory, u64 seed) : memory_(memory), random_(seed) {}

  u64 below(u64 end) { return random_() % end; }

  // Changes a used word of the shared memory, often to a similar value.
  void corrupt_word() {
    const u64 place = used_offset(), old = read(place);
    const u64 values[] = {
        0, ~u64{0}, random_(), old + below(64) - 32, old ^ u64{1} << below(64), read(used_offset())};
    const u64 value = values[below(std::size(values))];
    std::memcpy(&memory_[place], &value, below(2) ? sizeof(u64) : sizeof(u32));
  }

 private:
  u64 read(u64 place) const {
    u64 value;
    std::memcpy(&value, &memory_[place], sizeof value);
    return value;
  }
  u64 used_offset() {
    for (u64 tries = 3000;; --tries)
      if (const u64 place = below(memory_.size() / 4 - 1) * 4; !tries || static_cast<u32>(read(place)))
        return place;
  }

  const std::span<std::byte> memory_;
  std::mt19937_64 random_;
};

void work(host::GpuMachine& machine, u64 seed) {
  host::GpuDriver& driver = machine.driver;
  auto &vertices = driver.add_queue(kVertex, 1), &pixels = driver.add_queue(kPixel, 1);
  auto &compute = driver.add_queue(kCompute, 2), &urgent = driver.add_queue(kCompute);
  host::GpuBuffer& buffer = driver.add_buffer(2);
  machine.session.boot();
  const u64 first = machine.shared_table.address, end = machine.session.memory.allocate(1).address;
  MemoryCorrupter corrupter(machine.session.memory.at(first, end - first).bytes, seed);
  for (u64 i = 1; i <= 30; ++i) {
    const host::GpuVertexResults geometry = driver.add_geometry(buffer);
    const host::GpuStamp vertex = vertices.submit({.duration = 50 * kMicrosecond,
                                                   .identifier = i,
                                                   .geometry = &geometry,
                                                   .pages = 70,
                                                   .rendered_by = &pixels});
    pixels.submit({.duration = 50 * kMicrosecond, .identifier = i, .after = {vertex}, .geometry = &geometry});
    compute.submit({.duration = 80 * kMicrosecond, .identifier = i});
    urgent.submit({.duration = 10 * kMicrosecond, .identifier = 1000 + i});
    for (u32 j = 0; j < 5; ++j) {
      machine.session.run_for(corrupter.below(40 * kMicrosecond));
      corrupter.corrupt_word();
    }
  }
}

constexpr u64 kSeeds = 60;

TEST(GpuHost, CannotMakeTheFirmwareAccessInvalidMemory) {
  u32 stops = 0;
  for (u64 seed = 0; seed < kSeeds; ++seed) {
    SCOPED_TRACE(seed);
    host::GpuMachine machine;
    if (seed % 2) machine.enable_power_control();
    try {
      work(machine, seed);
    } catch (const host::ImageStopped& stop) {
      const std::string text = stop.what();
      EXPECT_NE(text.find("crash log: abort"), text.npos) << text;
      ++stops;
    } catch (const std::exception& error) {
      // The simulated GPU and the simulated host may reject invalid data. But the GPU must not be used while it is off.
      const std::string text = error.what();
      EXPECT_EQ(text.find("while it is off"), text.npos) << text;
    }
  }
  EXPECT_GT(stops, kSeeds / 4);
}

// Sends random commands to the firmware while the GPU has work. The commands contain small numbers and addresses in
// shared memory, which could be valid in another field or command.
TEST(GpuHost, RandomCommandsDoNotStopTheFirmware) {
  for (u64 seed = 0; seed < kSeeds; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937_64 random{seed};
    host::GpuMachine machine;
    if (seed % 2) machine.enable_power_control();
    host::GpuQueue& queue = machine.driver.add_queue(kCompute, 1);
    machine.session.boot();
    const u64 first = machine.shared_table.address, size = machine.session.memory.allocate(1).address - first;
    for (u32 i = 1; i <= 200; ++i) {
      if (i % 10 == 0) queue.submit({.duration = 30 * kMicrosecond});
      std::array<u32, 12> command{static_cast<u32>(random() % 40)};
      for (u32 word = 1; word < command.size(); ++word) {
        const u64 address = first + random() % size;
        const u64 values[] = {0, 1, random() % 8, random() % 1000, random(), ~u64{0}, address, address >> 32};
        command[word] = static_cast<u32>(values[random() % std::size(values)]);
      }
      machine.driver.control(command);
      machine.session.run_for(random() % (100 * kMicrosecond));
    }
    EXPECT_TRUE(machine.wait_for(queue.submit({.duration = kMicrosecond})));
  }
}

TEST(GpuHost, CannotRemapTheFirmwaresOwnMemory) {
  host::GpuMachine machine;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.session.boot();
  for (const u16 flags : {u16{0}, GpuMemoryMapping::kMappedFlag})
    machine.send_memory_description(
        {.address = 0x4000, .physical_page = 0x90'0000, .pages = 8, .flags = flags});
  const host::GpuStamp stamp = queue.submit({.duration = kMicrosecond});
  EXPECT_TRUE(machine.wait_for(stamp));

  machine.send_memory_description({.address = 0x12'3456'0000, .pages = 1});
  ASSERT_TRUE(machine.session.run_until_stopped());
  EXPECT_EQ(machine.session.crash_logs.logs.at(0).message,
            "Unable to unmap VA_1234560000 num_pages:1, status:0x8000000B");
}
}  // namespace
