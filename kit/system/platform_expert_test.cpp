// Tests which power changes are reported to the services.
#include "kit/system/platform_expert.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "kernel/native/forever.h"
#include "kernel/native/processor.h"
#include "kit/services/driver.h"

namespace {
struct Registered {
  KSQ_power_callback function;
  void* context;
} local, remote;
}  // namespace

KSQ_status _ksq_power_register_sleep_callback(KSQ_power_callback function, void* context) {
  local = {function, context};
  return KSQ_ST_OK;
}
KSQ_status _ksq_power_register_route_callback(u32, KSQ_power_callback function, void* context) {
  remote = {function, context};
  return KSQ_ST_OK;
}

namespace {
using Changes = std::vector<std::pair<u32, u32>>;
Changes changes;

class Listener : public ZLKService {
 public:
  bool handlePowerStateChange(const ZLKPowerSource&, const ZLKPowerStates& states, void*) override {
    changes.emplace_back(states.current, states.next);
    return true;
  }
};

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord nobody = {ServiceId::test, "", [](ZLKService&, const ZLKDriverRecord&) -> u32 { return 0; }};

struct Case {
  const char* name;
  bool is_local;
  u64 mask;
  std::vector<KSQ_power_change> changes;
  Changes expected;
};

class PlatformExpert : public testing::TestWithParam<Case> {};

constexpr KSQ_power_change change(u32 from, u32 to) { return {.from = from, .to = to}; }
constexpr KSQ_power_change sleeps(u32 from, u32 to) { return {.from = from, .to = to, .begins_sleep = true}; }
constexpr KSQ_power_change wakes(u32 from, u32 to) { return {.from = from, .to = to, .ends_sleep = true}; }

// The numbers of the power states, with their bits in a mask: 1 off (0x1), 3 unreachable sleep (0x4), 8 sleep (0x20),
// 32 quiesced (0x80), 33 on (0x100).
const Case kCases[] = {
    {"Sleep", true, 0x121, {sleeps(33, 8), wakes(8, 33)}, {{33, 8}, {8, 33}}},
    {"Quiesced", true, 0x121, {change(33, 32), change(32, 33)}, {}},
    {"SleepBehindQuiesced",
     true,
     0x121,
     {change(33, 32), sleeps(32, 8), change(8, 32), wakes(32, 33)},
     {{33, 8}, {8, 33}}},
    {"SleepThatNobodyChose",
     true,
     0x121,
     {sleeps(33, 3), wakes(3, 33), sleeps(33, 8)},
     {{33, 3}, {3, 33}, {33, 8}}},
    {"AllChosen", true, 0x1A0, {change(33, 32), sleeps(32, 8), change(8, 32)}, {{33, 32}, {32, 8}, {8, 32}}},
    {"NoneChosen", true, 0, {sleeps(33, 8), wakes(8, 33)}, {}},
    {"HostOffAndOn",
     false,
     0x101,
     {change(1, 33), sleeps(33, 8), wakes(8, 33), change(33, 32), sleeps(32, 1), wakes(1, 33)},
     {{1, 33}, {33, 1}, {1, 33}}},
    {"OnToOn", false, 0x100, {change(1, 33), sleeps(33, 8), wakes(8, 33), change(33, 33)}, {{33, 33}}},
};
INSTANTIATE_TEST_SUITE_P(All, PlatformExpert, testing::ValuesIn(kCases),
                         [](const auto& one) { return one.param.name; });

TEST_P(PlatformExpert, NotifiesServicesOnlyOfPowerStatesInTheMask) {
  native_skip_static_destructors();
  native_start_threads();
  const auto root = make<ZLKService>();
  root->init(nullptr);
  EXPECT_FALSE(nobody.match(*root, nobody));
  const auto expert = make<ZLKPlatformExpert>();
  expert->retain();
  const char* const mask = GetParam().is_local ? "power_state_msg_mask" : "remote_power_msg_mask";
  const auto properties =
      ZLKDictionary::withObjects({{ZLKString::withCString(mask), ZLKNumber::withNumber(GetParam().mask)}});
  ASSERT_TRUE(ZLKService::attachAndStart(*root, expert, properties));
  ASSERT_TRUE(ZLKService::attachAndStart(*expert, make<Listener>()));

  changes.clear();
  const Registered& callback = GetParam().is_local ? local : remote;
  for (const KSQ_power_change& change : GetParam().changes) callback.function(callback.context, change);
  EXPECT_EQ(changes, GetParam().expected);
}
}  // namespace
