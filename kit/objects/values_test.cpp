#include "kit/objects/values.h"

#include <gtest/gtest.h>

#include "kernel/native/stopped.h"
#include "kit/objects/collections.h"

namespace {
u32 living(const ZLKMeta& record) { return record.live; }

TEST(Objects, AreDeletedWithTheLastReference) {
  const u32 before = living(ZLKNumber::classTypeName()), ever = ZLKNumber::classTypeName().total;
  {
    const auto array = ZLKArray::create();
    auto number = ZLKNumber::withNumber(3);
    array->setObject(number);
    number = nullptr;
    EXPECT_EQ(living(ZLKNumber::classTypeName()), before + 1);
    EXPECT_EQ(_ZLKDynamicCast<ZLKNumber>(array->getObject(0))->getValue(), 3u);
    EXPECT_EQ(_ZLKDynamicCast<ZLKString>(array->getObject(0)), nullptr);
    EXPECT_EQ(_ZLKDynamicCast<ZLKObject>(array->getObject(0)), array->getObject(0));
  }
  EXPECT_EQ(living(ZLKNumber::classTypeName()), before);
  EXPECT_EQ(ZLKNumber::classTypeName().total, ever + 1);
  for (int i = 0; i < 3; ++i) ZLKTrue()->release();  // has no effect on constant objects
  EXPECT_EQ(ZLKTrue()->getValue(), 1u);
}

TEST(Values, AreComparedByContent) {
  static constinit ConstantObject<ZLKString> constant("abc");
  EXPECT_TRUE(constant.isEqualTo(*ZLKString::withCStringLength("abcdef", 3)));
  EXPECT_TRUE(ZLKTrue()->isEqualTo(*ZLKNumber::withNumber(1)));
  EXPECT_FALSE(ZLKTrue()->isEqualTo(constant));
  const auto one = ZLKDictionary::withObjects({{&constant, ZLKTrue()}, {ZLKTrue(), &constant}});
  const auto other = ZLKDictionary::withObjects({{ZLKTrue(), &constant}, {&constant, ZLKTrue()}});
  EXPECT_TRUE(one->isEqualTo(*other));
  EXPECT_FALSE(ZLKDictionary::create()->isEqualTo(*one));
  other->setObject("abc", ZLKFalse());
  EXPECT_EQ(other->getCount(), 2u);
  EXPECT_FALSE(one->isEqualTo(*other));
  EXPECT_TRUE(ZLKArray::create()->isEqualTo(*ZLKArray::create()));
  EXPECT_FALSE(ZLKArray::create()->isEqualTo(*ZLKDictionary::create()));
}

TEST(Values, DataObjectsReserveMemoryInSteps) {
  const auto data = ZLKMutableData::create();
  const std::vector<std::byte> bytes(65, std::byte{7});
  EXPECT_EQ(data->ensureCapacity(0), 64u);
  ASSERT_TRUE(data->appendBytes(bytes));
  EXPECT_EQ(data->ensureCapacity(0), 128u);
  EXPECT_TRUE(data->isEqualTo(*ZLKData::withBytesNoCopy(bytes)));
}
}  // namespace
