#include "neural/framework/objects/object.h"

#include <gtest/gtest.h>

#include "neural/framework/objects/test_text.h"

namespace {
struct Named : CObject {
  using CObject::CObject;
  void Info(PrintFunction out) const override { out("%s", name()); }
};
std::string names_from(const CObject& object) {
  return capture_text([&](PrintFunction out) { object.InfoRecursive(out); });
}

TEST(Object, TreeIsVisitedFromTheNewestChild) {
  const Named before("before", nullptr);
  Named root("root-", nullptr), a("a", &root), b("b", &root), a1("1", &a);
  const Named b1("1", &b), after("after", nullptr);
  EXPECT_EQ(names_from(root), "root-b1a1");
  EXPECT_EQ(names_from(b), "b1");
  EXPECT_EQ(names_from(a1), "1");
  EXPECT_EQ(CObject::GetByName("1"), &b1);
  EXPECT_EQ(CObject::GetByName("before"), &before);
  EXPECT_EQ(CObject::GetByName("2"), nullptr);
  EXPECT_EQ(root.Child(0), &b);
  EXPECT_EQ(root.Child(1), &a);
  EXPECT_EQ(root.Child(2), nullptr);
  EXPECT_EQ(root.Child(-1), nullptr);
  {
    const Named late("x", &a);
    EXPECT_EQ(names_from(root), "root-b1ax1");
  }
  EXPECT_EQ(names_from(root), "root-b1a1");
}

TEST(Object, DeletesItsDynamicChildren) {
  auto* const parent = new Named("parent", nullptr);
  auto* const child = new Named("child", parent);
  new Named("grandchild", child);
  EXPECT_TRUE(CObject::IsObject(child));
  delete parent;
  EXPECT_EQ(CObject::GetByName("grandchild"), nullptr);
  EXPECT_FALSE(CObject::IsObject(child));
}

TEST(Object, SetsTheDebugLevelOfAllDescendants) {
  CObject root("root", nullptr), a("a", &root), b("b", &a), other("other", nullptr);
  b.DebugLevelSet(3);
  EXPECT_EQ(root.DbgRecursiveSet(5), CObject::kWarningLevel);
  EXPECT_EQ(b.debug_level(), 5);
  EXPECT_EQ(other.debug_level(), CObject::kWarningLevel);
}

TEST(Object, TruncatesLongNames) {
  const CObject object(std::string(32, 'n').c_str(), nullptr);
  EXPECT_EQ(object.name(), std::string(31, 'n'));
  EXPECT_STREQ(CObject("QTX", nullptr).NameAppend("FSMCh", 2), "QTXFSMCh02");
}

TEST(Object, PrintsSeparatorLinesAsWideAsTheTerminal) {
  const std::string long_title(100, 't');
  for (const char* const title : {static_cast<const char*>(nullptr), long_title.c_str()}) {
    printed_text.clear();
    EXPECT_EQ(CObject::StringDelimiter(print_text, title), 82);
    EXPECT_EQ(printed_text.size(), 82u);
  }
  printed_text.clear();
  CObject::StringDelimiter(print_text, "Tasks");
  EXPECT_EQ(printed_text, "\n- Tasks " + std::string(71, '-') + "\n\n");
}
}  // namespace
