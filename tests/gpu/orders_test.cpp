// needs: images/gpufw
// Runs the same work in random orders and circumstances: with late interrupts, a slow GPU, limited performance, little
// memory, running counters, after the host has abandoned other work, and while the coprocessor sleeps and wakes. Each
// time, all work must be completed once, and the GPU and its coprocessor must end in the same state. The variable SEEDS
// sets the number of orders.
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <map>
#include <random>

#include "gpu/protocol/counters.h"
#include "gpu/protocol/device_control.h"
#include "host/gpu/machine.h"

namespace {
// A computation, or a frame: vertex work and the pixel work that renders it.
struct Task {
  bool is_frame, is_skipped;  // the pixel work of a skipped frame completes without running
  u32 queue, pages;
  soc::Time duration;
  std::vector<u32> after;  // earlier tasks that must be completed before this one begins
};

std::vector<Task> make_tasks() {
  std::mt19937 random(1);
  const auto below = [&](u32 end) { return static_cast<u32>(random() % end); };
  std::vector<Task> tasks;
  for (u32 i = 0; i < 40; ++i) {
    tasks.push_back({.is_frame = below(2) != 0,
                     .is_skipped = below(5) == 0,
                     .queue = below(3),
                     .pages = below(90),
                     .duration = (1 + below(i % 8 ? 300 : 3000)) * soc::kMicrosecond,
                     .after = {}});
    if (i && below(2)) tasks.back().after.push_back(below(i));
  }
  return tasks;
}

class Trial {
 public:
  using State = std::map<std::string, u64>;

  explicit Trial(u32 seed) : is_calm_(seed == kCalm), random_(seed) {
    machine_.enable_power_control();
    machine_.configuration->finds_leaks = 1;
    machine_.configuration->progress_check_period = kCheckPeriod / soc::kMicrosecond * 24;
    machine_.gpu.on_start = [this](const soc::Gpu::Work& work) { check_dependencies(work.identifier / 2); };
    if (!is_calm_) {
      machine_.gpu.start_up = below(900 * soc::kMicrosecond);
      machine_.chip.delay_interrupts([this] { return below(100 * soc::kMicrosecond); });
      // At least a fifth of each control period of 8 ms, so that a slow GPU has time to begin work.
      if (below(2)) state_.absolute_cap = 20 + static_cast<u32>(below(100));
    }
    machine_.session.boot();
    provide_counter_buffer();
  }
  // With this seed, the tasks run in their usual order, and nothing disturbs them.
  static constexpr u32 kCalm = 0;

  // Runs all tasks, and returns the state after them.
  State run() {
    if (!is_calm_) abandon_work();
    std::vector<u32> left;
    for (u32 task = 0; task < tasks_.size(); ++task) left.push_back(task);
    while (!left.empty()) {
      constexpr u64 kChoices = 6;
      const u64 next = is_calm_ ? 0 : below(std::min(left.size(), kChoices));
      const u32 task = left[next];
      if (!std::ranges::all_of(tasks_[task].after, [&](u32 other) { return stamps_.contains(other); }))
        continue;
      submit(task);
      left.erase(left.begin() + static_cast<s64>(next));
      if (!is_calm_) disturb();
    }
    const auto is_done = [this] {
      return std::ranges::all_of(stamps_, [](const auto& stamp) { return stamp.second.is_reached(); });
    };
    for (u32 i = 0; i < 2000 && !is_done(); ++i) wait(soc::kMillisecond, is_done);
    EXPECT_TRUE(is_done()) << "work stands still";
    machine_.driver.control(GpuDeviceControl::kStopCounterSampling);
    machine_.session.run_for(100 * soc::kMillisecond);
    return state();
  }

 private:
  static constexpr soc::Time kCheckPeriod = 400 * soc::kMicrosecond;

  struct Picture {
    host::GpuQueue *vertices, *pixels;
    host::GpuBuffer* buffer;
  };
  Picture add_picture(u32 level) {
    return {&machine_.driver.add_queue(kVertex, level), &machine_.driver.add_queue(kPixel, level),
            &machine_.driver.add_buffer(1)};
  }

  u64 below(u64 end) { return random_() % end; }

  void check_dependencies(u64 task) {
    for (const u32 other : tasks_[task].after)
      EXPECT_TRUE(stamps_.at(other).is_reached()) << task << " begins before the end of " << other;
  }

  void submit(u32 number) {
    const Task& task = tasks_[number];
    host::GpuWork work{.duration = task.duration, .identifier = 2 * number};
    for (const u32 other : task.after) work.after.push_back(stamps_.at(other));
    if (!task.is_frame) {
      stamps_[number] = computing_[task.queue]->submit(work);
      return;
    }
    const Picture& picture = pictures_[task.queue % 2];
    const host::GpuVertexResults geometry = machine_.driver.add_geometry(*picture.buffer);
    work.geometry = &geometry;
    work.pages = task.pages;
    work.rendered_by = picture.pixels;
    work.partial_render_needs_permission = true;
    const host::GpuStamp drawn = picture.vertices->submit(work);
    stamps_[number] = picture.pixels->submit({.duration = task.duration,
                                              .identifier = 2 * number + 1,
                                              .after = {drawn},
                                              .geometry = &geometry,
                                              .is_skipped = task.is_skipped});
  }

  // Submits some of the tasks, and requests a recovery while they run or wait. This discards them.
  void abandon_work() {
    for (u64 left = below(8); left; --left) {
      const u32 task = static_cast<u32>(below(tasks_.size()));
      if (tasks_[task].after.empty()) submit(task);
      disturb();
    }
    const host::GpuStamp never{machine_.pool.add<u32>(), 1, kNoGpuChannel};
    computing_[below(3)]->submit_barriers({.after = {never}});  // the work behind them is never submitted
    machine_.recoveries.request();
    ASSERT_TRUE(machine_.session.run_until([this] { return machine_.recoveries.count == 1; }));
    machine_.recoveries.count = 0;
    machine_.driver.messages.clear();
    machine_.gpu.runs.clear();
    stamps_.clear();
  }

  void disturb() {
    write_counters();
    switch (below(8)) {
      case 0: sleep(); break;
      case 1: machine_.driver.control(GpuDeviceControl::kStartCounterSampling); break;
      case 2: wait(below(10 * soc::kMillisecond)); break;
      case 3:
      case 4: wait(below(soc::kMillisecond)); break;
      default: break;
    }
  }

  void wait(soc::Time time, const std::function<bool()>& done = {}) {
    machine_.session.run_until(done, time);
    answer_requests_for_memory();
  }

  // Lets vertex work continue although there is no more memory, or lets its pixel work render a part.
  void answer_requests_for_memory() {
    for (const GpuMessage& message : std::exchange(machine_.driver.messages, {})) {
      const auto request = std::bit_cast<GpuPartialRenderRequest>(message);
      if (request.kind != GpuPartialRenderRequest::kKind) continue;
      const bool is_granted = !is_calm_ && below(4);
      if (is_granted) delay_gpu(static_cast<u32>(request.buffer));
      machine_.driver.control(
          GpuPartialRenderAnswer{.kind = static_cast<u32>(GpuDeviceControl::kAnswerPartialRender),
                                 .is_granted = is_granted,
                                 .instance = request.instance,
                                 .token = request.token});
    }
  }

  // Delays work that uses this buffer, but for less than a check period. Otherwise, it would count as hung.
  void delay_gpu(u32 buffer) {
    machine_.gpu.buffers.hold(buffer, true);
    machine_.chip.core.schedule_after(kCheckPeriod * 5 / 8,
                                      [=, this] { machine_.gpu.buffers.hold(buffer, false); });
  }

  void sleep() {
    host::ManagementProtocol& management = machine_.session.management;
    const auto sleeps = [&] { return management.power() == KSQ_POWER_SLEEP; };
    management.request_power(KSQ_POWER_SLEEP);
    for (u32 i = 0; i < 1000 && !sleeps(); ++i) wait(soc::kMillisecond, sleeps);
    ASSERT_TRUE(sleeps());
    EXPECT_EQ(machine_.power_controller.state(), 0u);
    management.request_power(KSQ_POWER_ON);
  }

  void provide_counter_buffer() {
    *counters_.record = {.base = kCounters, .size = 0x10000, .position = kCounters};
    machine_.driver.control(GpuSetSampleRingCommand{
        .kind = static_cast<u32>(GpuDeviceControl::kSetSampleRing), .ring = counters_.address});
    machine_.driver.control(
        GpuSetCounterBuffersCommand{.kind = static_cast<u32>(GpuDeviceControl::kSetCounterBuffers),
                                    .positions = counters_.address,
                                    .buffers = counters_.address,
                                    .count = 1});
  }

  // Simulates that the GPU writes counters to the host's buffer, if it is counting.
  void write_counters() {
    constexpr u64 kPosition = 0x1FA38, kSize = 16;
    if (!machine_.shared_table.at<GpuSharedTable>().collections[0].is_active) return;
    EXPECT_EQ(machine_.gpu.get(kPosition, 8), next_counter_);
    machine_.gpu.set(kPosition, next_counter_ += kSize, 8);
  }

  State state() {
    const GpuSchedulerBlock& scheduler = machine_.shared_table.at<GpuSharedTable>().scheduler;
    State state{{"performance state", machine_.power_controller.state()},
                {"recoveries", machine_.recoveries.count},
                {"coprocessor is awake", state_.is_awake},
                {"compute work is preempted", scheduler.compute_requested}};
    for (u32 d = 0; d < kDataMasterCount; ++d)
      state["work in flight on data master " + std::to_string(d)] = scheduler.in_flight[d];
    for (const Picture& picture : pictures_)
      state["pages in use of buffer " + std::to_string(picture.buffer->id)] =
          machine_.gpu.buffers.pages_in_use(picture.buffer->id);
    for (const soc::Gpu::WorkPeriod& run :
         machine_.gpu.runs)  // pixel work can run for several parts of a frame
      if (run.data_master != kPixel && !run.was_stopped)
        ++state["completions of task " + std::to_string(run.identifier / 2)];
    return state;
  }

  static constexpr u64 kCounters = 0x12'3456'0000;
  const bool is_calm_;
  const std::vector<Task> tasks_ = make_tasks();
  std::mt19937 random_;
  host::GpuMachine machine_;
  GpuStateArea& state_ = machine_.state_area.at<GpuStateArea>();
  host::GpuQueue* const computing_[3] = {&machine_.driver.add_queue(kCompute, 0),
                                         &machine_.driver.add_queue(kCompute, 2),
                                         &machine_.driver.add_queue(kCompute, 3)};
  const Picture pictures_[2] = {add_picture(0), add_picture(1)};
  const host::SharedRecord<GpuCounterSampleBuffer> counters_ = machine_.pool.add<GpuCounterSampleBuffer>();
  u64 next_counter_ = kCounters;
  std::map<u32, host::GpuStamp> stamps_;  // of the submitted tasks
};

TEST(GpuWorkInAnyOrder, EndsInTheSameState) {
  const char* const seeds = getenv("SEEDS");
  const u32 count = seeds ? static_cast<u32>(std::stoul(seeds)) : 6;
  Trial calm(Trial::kCalm);
  const Trial::State wanted = calm.run();
  for (u32 seed = 1; seed <= count; ++seed) {
    SCOPED_TRACE(seed);
    EXPECT_EQ(Trial(seed).run(), wanted);
  }
}
}  // namespace
