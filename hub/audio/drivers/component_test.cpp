#include "hub/audio/drivers/component.h"

#include <gtest/gtest.h>

namespace {
struct Port final : Component {
  using Component::Component;
  std::span<std::byte> configuration() override { return std::as_writable_bytes(std::span(&words, 1)); }
  bool accepts_configuration(Bytes) const override { return is_valid; }
  IoStatus perform_configure() override {
    ++times;
    return result;
  }

  u32 words = 0, times = 0;
  bool is_valid = true;
  IoStatus result = IoStatus::ok;
};

TEST(Component, KeepsItsConfigurationUntilItIsCleared) {
  Port port('dct0', 'ldmc');
  const u32 one = 1, two = 2;
  EXPECT_EQ(port.clearConfig(), IoStatus::unsupported);
  EXPECT_EQ(port.setConfig({}), IoStatus::bad_argument);
  EXPECT_EQ(port.setConfig(bytes_of(u64{1})), IoStatus::bad_argument) << "too large";
  ASSERT_EQ(port.setConfig(bytes_of(one)), IoStatus::ok);
  EXPECT_EQ(port.setConfig(bytes_of(one)), IoStatus::ok);
  EXPECT_EQ(port.setConfig(bytes_of(two)), IoStatus::bad_argument);

  port.result = IoStatus::timed_out;
  EXPECT_EQ(port.configure(), IoStatus::timed_out);
  EXPECT_EQ(port.deConfigure(), IoStatus::unsupported);
  port.result = IoStatus::ok;
  EXPECT_EQ(port.configure(), IoStatus::ok);
  EXPECT_EQ(port.configure(), IoStatus::ok);
  EXPECT_EQ(port.times, 2u) << "the hardware is set once";
  EXPECT_EQ(port.clearConfig(), IoStatus::ok);
  EXPECT_EQ(port.setConfig(bytes_of(two)), IoStatus::ok);
  EXPECT_EQ(port.words, 2u);
}

TEST(Component, CanUseItsDefaultConfigurationIfValid) {
  Port port('dct0', 'ldmc');
  port.is_valid = false;
  EXPECT_EQ(port.configure(), IoStatus::bad_argument);
  port.is_valid = true;
  EXPECT_EQ(port.configure(), IoStatus::ok);
}

TEST(Component, IsFoundByIdentifierAndType) {
  Component* found = nullptr;
  EXPECT_EQ(Component::getComponent('mc0a', 'tser', found), IoStatus::not_attached);
  static Port transmitter('mc0a', 'tser'), receiver('mc0a', 'rser'), second_receiver('mc0a', 'rser');
  for (Port* port : {&transmitter, &receiver, &second_receiver}) EXPECT_EQ(port->init(), IoStatus::ok);
  EXPECT_EQ(Component::getComponent('mc0a', 'tser', found), IoStatus::ok);
  EXPECT_EQ(found, &transmitter);
  EXPECT_EQ(Component::getComponent('mc0a', 'rser', found), IoStatus::ok);
  EXPECT_EQ(found, &second_receiver) << "the last one";
  EXPECT_EQ(Component::getComponent('mc0b', 'rser', found), IoStatus::not_found);
  EXPECT_EQ(found, nullptr);
}
}  // namespace
