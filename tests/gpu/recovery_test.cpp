// needs: images/gpufw
// Work that never ends, and work that reaches for memory that is not there.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "host/gpu/machine.h"

namespace {
using Fate = soc::Gpu::Fate;

std::vector<GpuRecoveryReport> reports(const host::GpuMachine& machine) {
  std::vector<GpuRecoveryReport> found;
  for (const GpuMessage& message : machine.driver.messages)
    if (message.words[0] == GpuRecoveryReport::kKind)
      found.push_back(std::bit_cast<GpuRecoveryReport>(message));
  return found;
}

// A vertex queue, the pixel queue that renders its work, and a compute queue.
struct Queues {
  explicit Queues(host::GpuMachine& machine)
      : machine(machine),
        vertices(machine.driver.add_queue(kVertex)),
        pixels(machine.driver.add_queue(kPixel)),
        numbers(machine.driver.add_queue(kCompute)),
        buffer(machine.driver.add_buffer(2)) {}

  // One of the three pieces of work has this identifier, the next ones the two after it.
  void submit(u64 identifier, soc::Time duration, u32 pages) {
    const host::GpuGeometry geometry = machine.driver.add_geometry(buffer);
    const host::GpuStamp first = vertices.submit({.duration = duration,
                                                  .identifier = identifier,
                                                  .after = last_picture,
                                                  .geometry = &geometry,
                                                  .pages = pages,
                                                  .rendered_by = &pixels});
    stamps.push_back(first);
    stamps.push_back(pixels.submit(
        {.duration = duration, .identifier = identifier + 1, .after = {first}, .geometry = &geometry}));
    if (fills_buffer) last_picture = {stamps.back()};
    stamps.push_back(numbers.submit({.duration = duration, .identifier = identifier + 2}));
  }
  bool run() {
    return machine.session.run_until(
        [&] { return std::ranges::all_of(stamps, [](const auto& stamp) { return stamp.is_reached(); }); });
  }

  host::GpuMachine& machine;
  host::GpuQueue &vertices, &pixels, &numbers;
  host::GpuBuffer& buffer;
  std::vector<host::GpuStamp> stamps, last_picture;
  bool fills_buffer = false;  // then a frame has it for itself
};

TEST(GpuRecovery, NamesTheWorkAtFaultAndLetsTheRestGoOn) {
  for (const Fate fate : {Fate::kHangs, Fate::kFaults})
    for (const u32 guilty : {kVertex, kPixel, kCompute}) {
      SCOPED_TRACE(testing::Message() << (fate == Fate::kHangs ? "hang " : "fault ") << guilty);
      host::GpuMachine machine;
      machine.control_power();
      Queues queues(machine);
      machine.session.boot();
      machine.gpu.fate = [&](u64 identifier) { return identifier == 10 + guilty ? fate : Fate::kEnds; };
      for (const u64 identifier : {0, 10, 20}) queues.submit(identifier, soc::kMillisecond, 10);
      ASSERT_TRUE(queues.run());
      const std::vector<GpuRecoveryReport> told = reports(machine);
      ASSERT_EQ(told.size(), 1u);
      EXPECT_EQ(told[0].channel, guilty) << "each has a queue";
      EXPECT_EQ(machine.recoveries.count, 1u);
      const GpuInFlightReport& report = machine.state_area.at<GpuStateArea>().in_flight;
      EXPECT_EQ(
          std::ranges::count_if(report.work, [](const GpuInFlightWork& work) { return work.flags & 2; }), 1);
      machine.gpu.runs.clear();
      queues.submit(30, soc::kMillisecond, 10);
      ASSERT_TRUE(queues.run());
      EXPECT_EQ(std::ranges::count(machine.gpu.runs, false, &soc::Gpu::Run::was_stopped), 3);
      EXPECT_EQ(machine.gpu.buffers.pages_in_use(queues.buffer.id), 0u);
    }
}

// Whatever happens and whenever: in the middle of other recoveries too, while buffers are full and the GPU goes off.
TEST(GpuRecovery, LosesNoStampWhenAnythingGoesWrongAtAnyTime) {
  for (u32 seed = 0; seed < 8; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    host::GpuMachine machine;
    machine.control_power();
    Queues first(machine), second(machine);
    machine.driver.settings.recovery_holds_threads = seed % 2;
    machine.state_area.at<GpuStateArea>().settings = machine.driver.settings;
    first.fills_buffer = second.fills_buffer = true;
    machine.session.boot();
    u32 faults = 0;
    machine.gpu.fate = [&](u64) {
      const u32 choice = random() % 40;
      faults += choice < 2;
      return choice == 0 ? Fate::kHangs : choice == 1 ? Fate::kFaults : Fate::kEnds;
    };
    machine.recoveries.patience = (1 + random() % 500) * soc::kMicrosecond;
    for (u32 round = 0; round < 60; ++round) {
      Queues& queues = random() % 2 ? first : second;
      ASSERT_TRUE(machine.session.run_until([&] { return queues.numbers.has_room(); }));
      queues.submit(round, (1 + random() % 500) * soc::kMicrosecond, random() % 100);
      if (random() % 8 == 0) machine.session.run_for(random() % (10 * soc::kMillisecond));
      if (random() % 10 == 0) {
        auto& management = machine.session.management;
        management.request_power(KSQ_POWER_SLEEP);
        ASSERT_TRUE(machine.session.run_until([&] { return management.power() == KSQ_POWER_SLEEP; }))
            << round;
        EXPECT_EQ(machine.power_controller.state(), 0u);
        machine.session.run_for(random() % (5 * soc::kMillisecond));
        management.request_power(KSQ_POWER_ON);
      }
      if (random() % 16 == 0) machine.state_area.at<GpuStateArea>().absolute_cap = 30 + random() % 500;
      if (random() % 16 == 0 && machine.power_controller.state()) machine.gpu.fault(random() % 3, 0);
    }
    machine.gpu.fate = [](u64) { return Fate::kEnds; };
    ASSERT_TRUE(first.run() && second.run());
    EXPECT_GT(faults, 0u);
    EXPECT_EQ(reports(machine).size(), machine.recoveries.count);
  }
}

// It has given up all that it has submitted, and hears no stamps of it.
TEST(GpuRecovery, CanBeWhatTheHostWants) {
  for (const bool is_idle : {false, true})
    for (const u32 holds : {0, 1}) {
      SCOPED_TRACE(testing::Message() << is_idle << holds);
      host::GpuMachine machine;
      machine.control_power();
      machine.driver.settings.recovery_holds_threads = holds;
      machine.state_area.at<GpuStateArea>().settings = machine.driver.settings;
      Queues queues(machine);
      machine.session.boot();
      for (u32 round = 0; round < 2; ++round) {
        machine.gpu.fate = [](u64) { return Fate::kHangs; };
        if (!is_idle) queues.submit(0, soc::kMillisecond, 0);
        machine.session.run_for((is_idle ? 20 : 1) * soc::kMillisecond);
        machine.gpu.fate = [](u64) { return Fate::kEnds; };
        machine.recoveries.request();
        ASSERT_TRUE(machine.session.run_until([&] { return machine.recoveries.count == round + 1; }));
        queues.submit(0, soc::kMillisecond, 0);
        ASSERT_TRUE(queues.run());
      }
      EXPECT_TRUE(reports(machine).empty());
    }
}
}  // namespace
