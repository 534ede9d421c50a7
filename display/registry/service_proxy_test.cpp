#include "display/registry/service_proxy.h"

#include <gtest/gtest.h>

#include "display/native/host.h"
#include "display/protocol/registry_calls.h"

namespace {
TEST(ServiceProxy, StoresValuesUntilTheHostsDriverHasStarted) {
  std::vector<std::string> told;
  const auto tell = [&](const char* call) {
    return [&, call](u32, const HostRegistryKey& key, auto value) {
      told.push_back(std::string(call) + key.data() + std::to_string(u64{value}));
    };
  };
  const auto service = make<UPIOSvcProxy>('TEST');
  const std::string long_key(70, 'k');
  service->write(UPIOSvcProxy::kU32, "figure", 1);
  service->write(UPIOSvcProxy::kU64, "figure", u64{1} << 40);
  service->set("object", make<OSBoolean>(true));
  service->write(UPIOSvcProxy::kUntyped, long_key.c_str(), 3);
  service->write(UPIOSvcProxy::kU32, "figure", 2);
  EXPECT_EQ(service->read(UPIOSvcProxy::kU32, "figure"), 2u);
  EXPECT_EQ(service->read(UPIOSvcProxy::kU64, "figure"), u64{1} << 40);
  EXPECT_EQ(service->read(UPIOSvcProxy::kBoolean, "figure"), std::nullopt);

  NativeHost host;
  host.answer(driver_calls::write_u32, tell("word "));
  host.answer(driver_calls::write_u64, tell("long "));
  host.answer(driver_calls::write_plain, tell("plain "));
  host.answer(driver_calls::write_object<'D415', u32>, [&](u32, const HostRegistryKey& key, u32 value, u32) {
    told.push_back(key.data() + std::to_string(value));
    return u32{0};
  });
  service->replay();
  service->replay();  // the values are only sent once
  EXPECT_EQ(told, (std::vector<std::string>{"word figure2", "long figure1099511627776",
                                            "plain " + long_key.substr(0, 63) + "3", "object1"}));
}

TEST(ServiceProxy, SettingAllPropertiesRemovesThoseNotInTheNewSet) {
  const auto service = make<UPIOSvcProxy>('TEST');
  const auto objects = make<OSDictionary>();
  for (const char* const key : {"first", "second"}) objects->setObject(key, make<OSBoolean>(true));
  service->set("old", make<OSBoolean>(false));
  EXPECT_EQ(service->set_all_properties(*objects), GXV_OK);

  NativeHost host;
  std::vector<std::string> told;
  host.answer(driver_calls::write_object<'D415', u32>, [&](u32, const HostRegistryKey& key, u32, u32) {
    told.push_back(key.data());
    return u32{0};
  });
  // This fails, because the host has started and now stores the objects itself.
  EXPECT_EQ(service->set_all_properties(*objects), GXV_ERROR);
  service->replay();
  EXPECT_EQ(told, (std::vector<std::string>{"first", "second"}));
}

TEST(ServiceProxy, ReadsNumbersFromTheHost) {
  NativeHost host;
  host.answer(driver_calls::read_u32, [](u32 service, const HostRegistryKey& key, InOut<u32> value, u32) {
    *value.to = 7;
    return u32{service != 'TEST' || std::string(key.data()) != "there"};
  });
  const auto service = make<UPIOSvcProxy>('TEST');
  EXPECT_EQ(service->read(UPIOSvcProxy::kU32, "there"), 7u);
  EXPECT_EQ(service->read(UPIOSvcProxy::kU32, "missing"), std::nullopt);
}
}  // namespace
