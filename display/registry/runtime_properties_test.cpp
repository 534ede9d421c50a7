#include "display/registry/runtime_properties.h"

#include <gtest/gtest.h>

#include "display/link/link.h"
#include "display/native/host.h"
#include "display/protocol/driver_calls.h"

namespace {
using namespace GXV;

TEST(RuntimeProperties, ReportTheLatestValuesWhenTheDriverStarts) {
  NativeHost host;
  std::vector<std::pair<u32, u32>> told;
  host.answer(driver_calls::property_changed, [&](u32 id, u32 value) { told.emplace_back(id, value); });
  link_calls_allowed = false;
  PropMgr properties;
  Property<RuntimeProperty::qosDebug> first(properties, 1);
  Property<RuntimeProperty::brightnessLevel> second(properties, 2);
  EXPECT_EQ(properties.setProp(63, 3), GXV_OK);
  link_calls_allowed = true;
  properties.flush();
  EXPECT_EQ(told, (std::vector<std::pair<u32, u32>>{{63, 3}, {15, 2}}));
}
}  // namespace
