// needs: images/gpufw
// Many pieces of work of all kinds, submitted in random order.
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <map>
#include <random>
#include <set>

#include "gpu/protocol/device_control.h"
#include "host/gpu/machine.h"

namespace {
struct RandomGpuWork : testing::Test {
  RandomGpuWork() {
    machine.shares_cacheable_memory = true;
    for (u32 i = 0; i < 8; ++i) {
      const u32 level = i % kGpuPriorityLevelCount;
      pictures.push_back(
          {&add_queue(kVertex, level), &add_queue(kPixel, level), &machine.driver.add_buffer(1)});
      others.push_back(&add_queue(kCompute, level));
      others.push_back(&add_queue(i % 2 ? kPixel : kCompute, level));
    }
    machine.gpu.on_start = [this](const soc::Gpu::Work& work) { check_start(work.identifier); };
  }

  // The queue's stamps wrap around after ten pieces of work.
  host::GpuQueue& add_queue(GpuDataMaster data_master, u32 level) {
    host::GpuQueue& queue = machine.driver.add_queue(data_master, level);
    queue.set_first_stamp(0 - 10 * kGpuStampStep);
    return queue;
  }

  // Checks that the work's dependencies are complete when it starts. Pixel work has none in `needed_to_begin`, because
  // it may start early for a partial render.
  void check_start(u64 identifier) {
    for (const host::GpuStamp& stamp : needed_to_begin[identifier]) EXPECT_TRUE(stamp.is_reached());
    check_stamps();
  }

  // Checks that every reached stamp belongs to completed work with completed dependencies.
  void check_stamps() {
    for (; ended < machine.gpu.runs.size(); ++ended) done.insert(machine.gpu.runs[ended].identifier);
    for (auto& [queue, items] : unreached)
      for (; !items.empty() && items.front().stamp.is_reached(); items.pop_front()) {
        EXPECT_TRUE(!items.front().runs || done.contains(items.front().identifier));
        for (const host::GpuStamp& stamp : items.front().after) EXPECT_TRUE(stamp.is_reached());
      }
  }

  u32 any(u32 count) { return static_cast<u32>(random() % count); }
  std::vector<host::GpuStamp> some_stamps() {
    constexpr u32 kRecent = 50;
    std::vector<host::GpuStamp> some;
    for (u32 left = stamps.size() < kRecent ? 0 : any(host::GpuQueue::kMaxBarriers + 1); left; --left)
      some.push_back(stamps[stamps.size() - 1 - any(kRecent)]);
    return some;
  }

  // Answers requests for partial renders early, late or twice, with yes or no.
  void answer_requests() {
    std::vector<GpuMessage>& messages = machine.driver.messages;
    std::erase_if(messages, [this](const GpuMessage& message) {
      const auto request = std::bit_cast<GpuPartialRenderRequest>(message);
      if (request.kind != GpuPartialRenderRequest::kKind) return false;
      if (any(3)) return false;
      const GpuPartialRenderAnswer answer{.kind = static_cast<u32>(GpuDeviceControl::kAnswerPartialRender),
                                          .is_granted = any(2),
                                          .instance = request.instance,
                                          .token = request.token};
      for (u32 times = 1 + any(2); times; --times) machine.driver.control(answer);
      return true;
    });
  }

  // Waits for up to 10 seconds, since the late answers delay other work, too.
  void run_until(const std::function<bool()>& done) {
    for (u32 i = 0; i < 10'000 && !done(); ++i) {
      answer_requests();
      machine.session.run_until(done, soc::kMillisecond);
    }
    if (!done()) throw std::runtime_error("work stands still");
  }

  host::GpuStamp submit(host::GpuQueue& queue, host::GpuWork work) {
    run_until([&] { return queue.has_space(); });
    work.identifier = stamps.size() + 1;
    if (!work.geometry || queue.data_master == kVertex) needed_to_begin[work.identifier] = work.after;
    if (any(8) == 0) {
      queue.submit_barriers(work);
      machine.session.run_for(any(30'000));
    }
    stamps.push_back(queue.submit(work));
    unreached[&queue].push_back(
        {stamps.back(), work.after, work.identifier, work.duration != 0 && !work.is_skipped});
    return stamps.back();
  }

  void draw() {
    auto& [vertices, pixels, buffer, geometries, count] = pictures[any(static_cast<u32>(pictures.size()))];
    if (any(500) == 0 && buffer->blocks() < 8) buffer->add_block();
    run_until([p = pixels] { return p->has_space(); });
    if (count < kGpuChannelEntryCount) geometries.push_back(machine.driver.add_geometry(*buffer));
    const host::GpuVertexResults& geometry = geometries[count++ % kGpuChannelEntryCount];
    const host::GpuStamp drawn = submit(*vertices, {.duration = 1 + any(50'000),
                                                    .after = some_stamps(),
                                                    .geometry = &geometry,
                                                    .pages = any(60),
                                                    .rendered_by = pixels,
                                                    .partial_render_needs_permission = any(2) == 0});
    submit(
        *pixels,
        {.duration = 1 + any(100'000), .after = {drawn}, .geometry = &geometry, .is_skipped = any(5) == 0});
  }

  void run(u32 items) {
    while (stamps.size() < items) {
      answer_requests();
      if (any(3))
        submit(*others[any(static_cast<u32>(others.size()))], {.duration = any(2) ? 1 + any(100'000) : 0,
                                                               .after = some_stamps(),
                                                               .waits_unaccepted = any(4) == 0});
      else
        draw();
    }
    run_until([this] {
      return std::ranges::all_of(unreached, [](const auto& queue) {
        return queue.second.empty() || queue.second.back().stamp.is_reached();
      });
    });
    check_stamps();
  }

  struct Picture {
    host::GpuQueue *vertices, *pixels;
    host::GpuBuffer* buffer;
    std::deque<host::GpuVertexResults> geometries{};
    u32 count = 0;
  };
  struct Item {
    host::GpuStamp stamp;
    std::vector<host::GpuStamp> after;
    u64 identifier;
    bool runs;
  };
  host::GpuMachine machine;
  std::vector<Picture> pictures;
  std::vector<host::GpuQueue*> others;
  std::mt19937 random{1};
  std::vector<host::GpuStamp> stamps;
  std::map<u64, std::vector<host::GpuStamp>> needed_to_begin;
  std::map<host::GpuQueue*, std::deque<Item>> unreached;
  std::set<u64> done;
  u64 ended = 0;
};

TEST_F(RandomGpuWork, StartsOnlyAfterItsDependenciesAreComplete) {
  machine.session.boot();
  run(10'000);
  EXPECT_GT(std::ranges::count(machine.gpu.runs, true, &soc::Gpu::WorkPeriod::was_stopped), 100)
      << "hardly anything was stopped for more urgent work";
  u32 parts = 0;
  for (const Picture& picture : pictures) parts += picture.buffer->use->resumed;
  EXPECT_GT(parts, 10u) << "hardly anything was rendered in parts";
}

// `absolute_cap` limits the use of the GPU: the firmware switches it off for a part of each control period. This pauses
// all work, even work that waits for memory or for the host.
TEST_F(RandomGpuWork, IsCompletedAlthoughTheGpuIsOffPartOfTheTime) {
  machine.enable_power_control();
  machine.state_area.at<GpuStateArea>().absolute_cap = 50;
  machine.session.boot();
  run(500);
  EXPECT_GT(machine.power_controller.changes.size(), 10u);
}
}  // namespace
