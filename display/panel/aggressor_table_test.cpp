#include "display/panel/aggressor_table.h"

#include <gtest/gtest.h>

#include "kernel/native/stopped.h"
#include "kit/formats/property_table.h"

namespace {
constexpr Property kRow[] = {
    {"frequency", 902'000'000}, {"sacDivisor", 8}, {"noiseWidth", 1'500'000}, {"pllM", 451}};
constexpr Property kOther[] = {{"frequency", 906'000'000}, {"sacDivisor", 8}, {"noiseWidth", 1'500'000}};
constexpr Property kSilent[] = {{"frequency", 906'000'000}, {"sacDivisor", 8}};

Ref<ZLKArray> read(std::span<const Property> rows) {
  const Property tables[] = {{"", PropertyList{rows}}};
  const Property display[] = {{"agile-clocking-data", PropertyList{tables}}};
  return read_aggressor_tables(*ZLKDictionary::initWithObjects(display));
}

TEST(AggressorTable, IsReadFromTheDisplaysData) {
  constexpr Property kRows[] = {{"", kRow}, {"", kOther}};
  const auto tables = read(kRows);
  const auto* const table = _ZLKDynamicCast<VelkoPYXMIPISACAggressorTable>(tables->getObject(0));
  ASSERT_EQ(table->getCount(), 2u);
  EXPECT_EQ(table->getAggressors()[0], 112'750'000u);
  EXPECT_EQ(table->getPLLConfig(0).pllM, 451u);
  EXPECT_FALSE(table->copyRow(2));
  EXPECT_TRUE(tables->isEqualTo(*read(kRows)));
  EXPECT_FALSE(tables->isEqualTo(*read(std::span(kRows).first(1))));
}

TEST(AggressorTable, InvalidDataStopsTheImage) {
  constexpr Property kRows[] = {{"", kSilent}}, kNumbers[] = {{"", 7}};
  EXPECT_THROW(read({}), Stopped);
  EXPECT_THROW(read(kRows), Stopped);
  EXPECT_THROW(read(kNumbers), Stopped);
  EXPECT_FALSE(read_aggressor_tables(*ZLKDictionary::create()));
}
}  // namespace
