// needs: images/dispfw images/hubfw images/gpufw images/dmashimfw
// Takes an image through every possible sequence of power states, in the middle of its work. It must answer as long as
// it is reachable, and complete the work after it has woken.
#include <gtest/gtest.h>

#include "host/display/machine.h"
#include "host/dmashim/machine.h"
#include "host/gpu/machine.h"
#include "host/hub/machine.h"

namespace {
constexpr soc::Time kPiece = 5 * soc::kMillisecond;  // duration of a piece of work

struct Work {
  virtual ~Work() = default;
  virtual host::Machine& machine() = 0;
  virtual void begin() = 0;  // starts a piece of work
  virtual bool is_done() = 0;
  virtual void prepare_for_host_sleep() {}
};

class Frames : public Work {
 public:
  Frames() {
    display_.boot();
    driver_.registry.set_frame_timing();
    driver_.connect();
  }
  host::Machine& machine() override { return display_; }
  void begin() override { swap_ = driver_.show({}, ++colour_); }
  bool is_done() override { return driver_.completions.contains(swap_); }
  void prepare_for_host_sleep() override { driver_.link.call(host_calls::quiesce, false); }

 private:
  host::DisplayMachine display_;
  host::DisplayDriver& driver_ = display_.driver;
  u32 swap_ = 0, colour_ = 0;
};

class Reports : public Work {
 public:
  Reports() { EXPECT_EQ(accelerometer_->set(kInterval, u32{10'000}), IoStatus::ok); }
  host::Machine& machine() override { return hub_; }
  void begin() override { accelerometer_->reports.clear(); }
  bool is_done() override { return accelerometer_->reports.size() > 5; }

 private:
  static constexpr u32 kInterval = 0;  // the property that sets a sensor's interval, in microseconds
  host::HubMachine hub_;
  host::HubService* const accelerometer_ = (hub_.session.boot(), &hub_.driver.service("accel"));
};

class Commands : public Work {
 public:
  Commands() {
    gpu_.enable_power_control();
    gpu_.session.boot();
  }
  host::Machine& machine() override { return gpu_; }
  void begin() override { stamp_ = queue_.submit({.duration = kPiece}); }
  bool is_done() override { return stamp_->is_reached(); }

 private:
  host::GpuMachine gpu_;
  host::GpuQueue& queue_ = gpu_.driver.add_queue(kCompute);
  std::optional<host::GpuStamp> stamp_;
};

class Tone : public Work {
 public:
  Tone() {
    shims_.session.boot();
    shims_.driver.set_up(host::ShimDriver::create_configuration({{kMca, 1}}));
    shims_.board.shims[2].connect(soc::Shim::transmit, 0, speaker_);
    stream_.configure({.address = 0x2'4000'0000, .size = 256, .trigger = 64, .limit = 128, .reserved = 0});
  }
  host::Machine& machine() override { return shims_; }
  void begin() override { tag_ = stream_.enqueue({{{samples_.address, 960}}}); }
  bool is_done() override { return stream_.is_complete(tag_); }

 private:
  host::ShimMachine shims_;
  soc::Peripheral speaker_{.unit = 4, .rate = 48'000};
  host::ShimStream& stream_ = shims_.driver.endpoint(40);
  const host::Buffer samples_ = shims_.session.memory.allocate(960);
  u32 tag_ = 0;
};

struct Image {
  const char* name;
  std::unique_ptr<Work> (*start)();
};
template <typename Kind>
constexpr Image image(const char* name) {
  return {name, [] { return std::unique_ptr<Work>(std::make_unique<Kind>()); }};
}

using States = std::vector<u32>;  // visited one after the other; each sleep ends with a restart

class Sequences : public testing::TestWithParam<Image> {
 protected:
  host::Session& session() { return work->machine().session; }
  host::ManagementProtocol& management() { return session().management; }
  bool answers() {
    management().echo(++echoes_);
    return session().run_until([&] { return management().last_echo() == echoes_; });
  }
  void set_host_power_state(u32 state) {
    management().set_host_power_state(state);
    ASSERT_TRUE(session().run_until([&] { return management().host_power_state() == state; }));
  }
  // Visits all states and returns to "on".
  void visit(const States& states) {
    u32 power = KSQ_POWER_ON;
    const auto reaches = [&](u32 state) {
      return session().run_until([&] { return management().power() == state; });
    };
    for (const u32 state : states) {
      SCOPED_TRACE(state);
      management().request_power(state);
      ASSERT_TRUE(reaches(state));
      if (state >= KSQ_POWER_QUIESCED) {
        power = state;
        continue;
      }
      session().run_for(soc::kMillisecond);
      if (work->machine().chip.core.is_off())
        work->machine().chip.start(chip::kRamAddress);
      else
        management().request_power(power);
      ASSERT_TRUE(reaches(power)) << "it does not come back";
    }
    if (power != KSQ_POWER_ON) management().request_power(KSQ_POWER_ON);
    ASSERT_TRUE(reaches(KSQ_POWER_ON));
  }
  void sleep_at_work(const States& states, bool with_host) {
    work->begin();
    session().run_for(kPiece * (sleeps_++ % 20) / 20);
    if (with_host) {  // the host sleeps too, and wakes together with the coprocessor
      work->prepare_for_host_sleep();
      set_host_power_state(KSQ_POWER_SLEEP);
    }
    visit(states);
    ASSERT_TRUE(session().run_until(session().is_up));
    ASSERT_TRUE(answers());
    EXPECT_TRUE(session().run_until([&] { return work->is_done(); })) << "what was under way is lost";
    work->begin();
    EXPECT_TRUE(session().run_until([&] { return work->is_done(); })) << "it does no more work";
  }

  std::unique_ptr<Work> work;

 private:
  u32 echoes_ = 0, sleeps_ = 0;
};
INSTANTIATE_TEST_SUITE_P(All, Sequences,
                         testing::Values(image<Frames>("dispfw"), image<Reports>("hubfw"),
                                         image<Commands>("gpufw"), image<Tone>("dmashimfw")),
                         [](const auto& info) { return std::string(info.param.name); });

constexpr u32 kSleeps[] = {KSQ_POWER_SLEEP, KSQ_POWER_SLEEP_UNREACHABLE, KSQ_POWER_DEEP_SLEEP,
                           KSQ_POWER_DEEP_SLEEP_UNREACHABLE};

TEST_P(Sequences, TheImageCompletesItsWorkAfterEverySleep) {
  std::vector<States> ways = {{KSQ_POWER_QUIESCED}};
  for (const u32 sleep : kSleeps)
    for (const States& states :
         {States{sleep}, {KSQ_POWER_QUIESCED, sleep}, {KSQ_POWER_QUIESCED, sleep, sleep}})
      ways.push_back(states);
  for (const States& states : ways)
    for (const bool with_host : {false, true}) {
      SCOPED_TRACE(testing::PrintToString(states) + (with_host ? " while the host sleeps" : ""));
      try {
        if (!work) work = GetParam().start();
        if (sleep_at_work(states, with_host); !HasFailure()) continue;
      } catch (const std::exception& error) {
        ADD_FAILURE() << error.what();
      }
      work.reset();  // the next sequence starts with a new machine
    }
}
}  // namespace
