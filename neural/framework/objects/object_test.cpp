#include "neural/framework/objects/object.h"

#include <gtest/gtest.h>

#include <string>

namespace {
std::string names_below(const CObject& object) {
  std::string names;
  for (const CObject* i = object.next(&object); i; i = i->next(&object)) names += i->name();
  return names;
}

TEST(Object, TreeIsWalkedFromTheNewestAndEndsWhereItBegan) {
  const CObject before("before", nullptr);
  CObject root("root", nullptr), a("a", &root), b("b", &root), a1("1", &a);
  const CObject b1("1", &b), after("after", nullptr);
  EXPECT_EQ(names_below(root), "b1a1");
  EXPECT_EQ(names_below(b), "1");
  EXPECT_EQ(names_below(a1), "");
  EXPECT_EQ(CObject::GetByName("1"), &b1);
  EXPECT_EQ(CObject::GetByName("before"), &before);
  EXPECT_EQ(CObject::GetByName("2"), nullptr);
  {
    const CObject late("x", &a);
    EXPECT_EQ(names_below(root), "b1ax1");
  }
  EXPECT_EQ(names_below(root), "b1a1");
}

TEST(Object, LongNamesAreCut) {
  const CObject object(std::string(32, 'n').c_str(), nullptr);
  EXPECT_EQ(object.name(), std::string(31, 'n'));
}
}  // namespace
