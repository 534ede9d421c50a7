#include "display/av/base/register_set.h"

#include <gtest/gtest.h>

#include "display/av/base/value_set.h"
#include "kit/objects/serialize.h"
#include "kit/objects/unserialize.h"

namespace {
TEST(RegisterSet, ReadsTheHardwareOnlyWhenTheHostReads) {
  IoStatus status = IoStatus::ok;
  u32 reads = 0;
  const auto registers = PYXAVRegisterSet::create(
      "clocks", {.type = 1, .device_address = 0x50, .offset = 8, .count = 2, .size = 4},
      [&](const PYXAVRegisterSet::Range& range, std::span<std::byte> bytes) {
        ++reads;
        bytes[0] = std::byte(range.offset);
        return status;
      });
  ASSERT_TRUE(registers);
  const auto read = [&] {
    auto output = ZLKSerialize::binarySerializer();
    EXPECT_TRUE(registers->serialize(output));
    const auto all = _ZLKDynamicCast<ZLKDictionary>(ZLKUnserializeBinary(output.bytes()));
    return Ref<ZLKData>(_ZLKDynamicCast<ZLKData>(all->getObject("RegisterSetData")));
  };
  EXPECT_EQ(reads, 0u);
  const auto data = read();
  ASSERT_TRUE(data);
  EXPECT_EQ(data->getLength(), 8u);
  EXPECT_EQ(data->bytes()[0], std::byte{8});
  status = IoStatus::io_error;
  EXPECT_FALSE(read());
}

TEST(RegisterSet, RejectsRangesThatContainNoWholeRegister) {
  for (const PYXAVRegisterSet::Range& range : {PYXAVRegisterSet::Range{.offset = 2, .count = 1, .size = 4},
                                               {.offset = 0, .count = 0, .size = 4},
                                               {.offset = 0, .count = 1, .size = 0}})
    EXPECT_FALSE(PYXAVRegisterSet::create("none", range, {}));
}

TEST(ValueSet, FindsTheElementWithAGivenValue) {
  const auto values = ZLKArray::create();
  values->setObject(ZLKNumber::withNumber(7));
  const auto set = PYXAVValueSet::initWithArray(*values);
  EXPECT_EQ(set->findValue(ZLKNumber(7)).get(), values->getObject(0));
  EXPECT_FALSE(set->containsValue(ZLKNumber(8)));
}
}  // namespace
