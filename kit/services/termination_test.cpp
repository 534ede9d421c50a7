// Services are terminated on a separate thread while others still use them.
#include <gtest/gtest.h>

#include <string>

#include "kernel/native/forever.h"
#include "kernel/native/processor.h"
#include "kit/services/driver.h"
#include "kit/services/registry.h"

namespace {
std::string events;

class Worker : public ZLKService {
 public:
  explicit Worker(char letter) : letter_(letter) {}
  ~Worker() override { events += std::string("~") + letter_; }

  void willTerminate(ZLKService*) override { events += std::string("w") + letter_; }
  void didTerminate(ZLKService* provider, bool* defer) override {
    events += std::string("d") + letter_;
    *defer = has_work;
    ZLKService::didTerminate(provider, defer);
  }
  void stop(ZLKService*) override { events += std::string("s") + letter_; }
  void message(u32 type, u64, ZLKService&) override {
    if (type == kProviderTerminating) events += std::string("m") + letter_;
  }
  void finish_work() {
    bool defers = false;
    ZLKService::didTerminate(nullptr, &defers);
  }
  bool handlePowerStateChange(const ZLKPowerSource&, const ZLKPowerStates&, void*) override {
    events += letter_;
    return !has_work;
  }

  bool has_work = false;

 private:
  const char letter_;
};

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord nobody = {ServiceId::test, "", [](ZLKService&, const ZLKDriverRecord&) -> u32 { return 0; }};

class Termination : public testing::Test {
 protected:
  Termination() {
    native_skip_static_destructors();
    native_start_threads();
    EXPECT_FALSE(nobody.match(*root, nobody));
    root->init(nullptr);
    root->setWorkloop(ZLKWorkloop::create("work"));
    for (const auto& [worker, provider] : {std::pair{a, root}, {b, a}, {c, a}}) {
      worker->retain();
      EXPECT_TRUE(ZLKService::attachAndStart(*provider, worker));
    }
    events.clear();
  }
  static std::string after() {  // waits until all other threads are idle
    KSQ_scheduler_pause(1000);
    return std::exchange(events, "");
  }

  Ref<Worker> root = make<Worker>('r'), a = make<Worker>('a'), b = make<Worker>('b'), c = make<Worker>('c');
};

TEST_F(Termination, StopsServicesBeforeTheirProviders) {
  a->terminate();
  a->terminate();
  EXPECT_EQ(after(), "wawbwcdcdbdascsbsa");
  EXPECT_EQ(root->children()->getCount(), 0u);
  EXPECT_FALSE(b->attach(*root));
}

TEST_F(Termination, WaitsForClientsAndForDeferredWork) {
  const auto client = make<Worker>('x');
  client->init(nullptr);
  // As long as this client uses `b`, terminating the provider `a` does not terminate `b`.
  ASSERT_TRUE(b->open(*client));
  c->has_work = true;
  a->terminate();
  EXPECT_EQ(after(), "wawcdcdasa");
  EXPECT_FALSE(b->state() & ZLKService::kInactive);
  c->finish_work();
  EXPECT_EQ(after(), "sc");

  // If the only client is a parent, the termination begins: the parent is notified, and the service stops when the
  // parent has closed it.
  b->close(*client);
  ASSERT_TRUE(b->open(*a));
  b->terminate();
  EXPECT_EQ(after(), "wbmadb");
  b->close(*a);
  EXPECT_EQ(after(), "sb");
}

using PowerChange = Termination;
TEST_F(PowerChange, ServicesSleepBeforeAndWakeAfterTheirProviders) {
  constexpr ZLKPowerSource source{ZLKPowerSource::local, 0};
  root->powerStateChange(source, {33, 8}, nullptr);
  EXPECT_EQ(after(), "bcar");
  root->powerStateChange(source, {8, 33}, nullptr);
  EXPECT_EQ(after(), "rabc");

  b->has_work = true;  // all others wait for this service
  native_start_thread(20, [&] { root->powerStateChange(source, {33, 8}, nullptr); });
  EXPECT_EQ(after(), "b");
  b->power_state_change_done();
  EXPECT_EQ(after(), "car");
}
}  // namespace
