// needs: kernel/scheduler kernel/threads
#include "kit/services/registry.h"

#include <gtest/gtest.h>

#include <string>

#include "kernel/native/forever.h"
#include "kit/services/driver.h"

namespace {
std::string started;

class Worker : public ZLKService {
 public:
  constexpr explicit Worker(bool can_start = true) : can_start_(can_start) {}
  bool start(ZLKService* provider) override {
    started += std::string(name()->getCStringNoCopy()) + " ";
    if (can_start_) registerService();
    return can_start_ && ZLKService::start(provider);
  }

 private:
  const bool can_start_;
};
constinit Worker lamp, switch_, bulb, broken(false);

template <u32 score>
u32 match_lamp(ZLKService& provider, const ZLKDriverRecord&) {
  return &provider == &lamp ? score : 0;
}
template <char name, bool succeeds = true>
Ref<ZLKService> start(ZLKService& provider, const ZLKDriverRecord&) {
  started += std::string(1, name) + " ";
  return succeeds ? ZLKService::attachAndStart(provider, make<ZLKService>()) : nullptr;
}

// Intentionally not sorted by place (the Node values), which determines the order in which services start.
TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord drivers[] = {
    make_static_driver(switch_, ServiceId::display, "switch", ServiceId::root),
    make_static_driver(bulb, ServiceId::test, "bulb", ServiceId::system),
    make_static_driver(lamp, ServiceId::system, "lamp", ServiceId::root),
    make_static_driver(broken, ServiceId::brightness, "broken", ServiceId::root),
    {ServiceId::smc, "shade", match_lamp<5>, start<'A'>},
    {ServiceId::panel, "shade", match_lamp<9>, start<'B', false>},
    {ServiceId::power_log, "shade", match_lamp<7>, start<'C'>},
};

TEST(Registry, StartsServicesInOrderOfTheirNodeNumbers) {
  native_skip_static_destructors();
  for (const auto& driver : drivers) ASSERT_TRUE(driver.match);
  std::string seen;
  const auto note = [&seen](ZLKService& service) {
    seen += service.name()->getCStringNoCopy() + std::string(" ");
  };
  const auto early = addNotification(ZLKServiceNotification::registered, note);
  ZLKRootService::create(nullptr);
  EXPECT_EQ(started, "lamp bulb B C switch broken ");
  EXPECT_EQ(std::exchange(seen, ""), "ZLKRootService lamp bulb switch ");
  early->remove();
  // A new notification receives all services that are already registered.
  const auto late = addNotification(ZLKServiceNotification::registered, note);
  EXPECT_EQ(std::exchange(seen, ""), "ZLKRootService lamp bulb switch ");

  EXPECT_EQ(bulb.getProvider().get(), &lamp);
  EXPECT_EQ(broken.getProvider().get(), nullptr);
  EXPECT_FALSE(bulb.attach(lamp));

  // When `lamp` registers again, drivers create new services for it, but the static service `bulb` does not start
  // again.
  started.clear();
  lamp.registerService();
  EXPECT_EQ(started, "B C ");
  EXPECT_EQ(seen, "lamp ");
}

TEST(Registry, PropertySearchAlsoFindsPropertiesOfTheProvider) {
  const ZLKString watts("watts");
  lamp.setNumberProperty("watts", 40);
  EXPECT_FALSE(bulb.getProperty(watts));
  const auto found = _ZLKDynamicCast<ZLKNumber>(bulb.searchProperty(watts));
  ASSERT_TRUE(found);
  EXPECT_EQ(found->getValue(), 40u);
  lamp.setPropertyByName("watts", nullptr);
  EXPECT_FALSE(bulb.searchProperty(watts));
}

TEST(Services, CannotBeOpenedTwiceByTheSameClient) {
  EXPECT_TRUE(lamp.open(switch_));
  EXPECT_FALSE(lamp.open(switch_));
  EXPECT_TRUE(lamp.isExclusiveOpen(switch_));
  EXPECT_FALSE(lamp.isExclusiveOpen(bulb));
  lamp.close(switch_);
  EXPECT_FALSE(lamp.isOpen());
}
}  // namespace
