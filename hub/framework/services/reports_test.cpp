#include "hub/framework/services/reports.h"

#include <gtest/gtest.h>

#include "hub/framework/services/table.h"
#include "hub/native/framework.h"
#include "kernel/native/processor.h"
#include "kernel/native/stopped.h"

namespace {
struct Source final : HMXService {};
constinit Source source;
}  // namespace
SERVICE(application, source);

namespace {
struct Listener {
  ~Listener() {
    for (const CallbackKind kind : {CallbackKind::data, CallbackKind::state})
      ignore(HMX_service_unregister_callback(source.record, kind, count_report, this, this));
  }
  IoStatus listen(CallbackKind kind = CallbackKind::data) {
    return HMX_service_register_callback(source.record, kind, count_report, this, this);
  }
  IoStatus leave() { return HMX_service_unregister_data_callback(source.record, count_report, this, this); }
  static void count_report(void* self, const HMX_report&) {
    Listener& listener = *static_cast<Listener*>(self);
    ++listener.received;
    if (listener.act) std::exchange(listener.act, nullptr)();
  }

  u32 received = 0;
  std::function<void()> act;  // called for the next report only
};

struct Reports : testing::Test {
  Reports() { native_start_services(); }
  static void publish(u16 type = kSensorData, u64 size = 1) {
    const std::vector<std::byte> payload(size);
    HMX_service_publish(source.record, type, 0, 0, payload);
  }
};

TEST_F(Reports, ReachEachListenerOnce) {
  Listener twice, of_states, unwanted, gone;
  EXPECT_EQ(twice.listen(), IoStatus::ok);
  EXPECT_EQ(twice.listen(), IoStatus::ok);
  EXPECT_EQ(of_states.listen(CallbackKind::state), IoStatus::ok);
  EXPECT_EQ(unwanted.listen(), IoStatus::ok);
  EXPECT_EQ(gone.listen(), IoStatus::ok);
  EXPECT_EQ(gone.leave(), IoStatus::ok);
  EXPECT_EQ(gone.leave(), IoStatus::not_found);
  static Client left_out = &unwanted;
  HMX_service_publish_filtered(source.record, kSensorData, 0, 0, bytes_of(u8{1}),
                               [](HMXService&, Client owner) { return owner != left_out; });
  EXPECT_EQ(twice.received, 1u);
  EXPECT_EQ(of_states.received + unwanted.received + gone.received, 0u);
}

TEST_F(Reports, AreLimitedInLengthUnlessTheyContainAudio) {
  constexpr u16 kSound = 238;
  constexpr u64 kMaxSize = 232;
  Listener listener;
  EXPECT_EQ(listener.listen(), IoStatus::ok);
  publish(kSensorData, kMaxSize);
  publish(kSound, 4096);
  EXPECT_EQ(listener.received, 2u);
  EXPECT_THROW(publish(kSensorData, kMaxSize + 1), Stopped);
}

// Unregistering a callback waits until the callback has returned; the callback itself can continue normally.
TEST_F(Reports, UnregisteringAListenerWaitsForItsRunningCallback) {
  std::vector<std::string> events;
  Listener leaving, joining;
  EXPECT_EQ(leaving.listen(), IoStatus::ok);
  leaving.act = [&] {
    native_start_thread(kTestThreadPriority + 1, [&] {
      EXPECT_EQ(leaving.leave(), IoStatus::ok);
      events.push_back("gone");
    });
    publish();  // the leaving listener does not get this report
    EXPECT_EQ(joining.listen(), IoStatus::ok);
    events.push_back("done");
  };
  publish();
  EXPECT_EQ(events, (std::vector<std::string>{"done", "gone"}));
  publish();
  EXPECT_EQ(leaving.received, 1u);
  EXPECT_EQ(joining.received, 1u);
}
}  // namespace
