#include "display/panel/aggressor_table.h"

#include "display/av/base/log.h"
#include "kit/log.h"
#include "kit/objects/serialize.h"

using Table = VelkoPYXMIPISACAggressorTable;

bool Table::initWithCapacity(u32 capacity) {
  capacity_ = capacity;
  link_rates_.reserve(capacity);
  aggressors_.reserve(capacity);
  noise_widths_.reserve(capacity);
  pll_.reserve(capacity);
  return true;
}

bool Table::addRow(u64 link_rate, const pllConfig& pll, u64 aggressor, u32 noise_width) {
  if (getCount() == capacity_) return false;
  link_rates_.push_back(link_rate);
  pll_.push_back(pll);
  aggressors_.push_back(aggressor);
  noise_widths_.push_back(noise_width);
  return true;
}

bool Table::isEqualTo(const ZLKObject& other) const {
  const auto* const table = _ZLKDynamicCast<Table>(&other);
  return table == this || (table && table->link_rates_ == link_rates_ && table->aggressors_ == aggressors_ &&
                           table->noise_widths_ == noise_widths_ && table->pll_ == pll_);
}

Ref<ZLKDictionary> Table::copyRow(u32 row) const {
  if (row >= getCount()) return nullptr;
  const auto dictionary = ZLKDictionary::withCapacity(2);
  dictionary->setObject("Aggressor", ZLKNumber::withNumber(aggressors_[row]));
  dictionary->setObject("NoiseWidth", ZLKNumber::withNumber(noise_widths_[row]));
  return dictionary;
}

Ref<ZLKDictionary> Table::copyDictionary() const {
  const auto rows = ZLKArray::withCapacity(getCount());
  for (u32 row = 0; row < getCount(); ++row) rows->setObject(copyRow(row));
  const auto dictionary = ZLKDictionary::withCapacity(2);
  dictionary->setObject("Count", ZLKNumber::withNumber(getCount()));
  dictionary->setObject("Rows", rows);
  return dictionary;
}

bool Table::serialize(ZLKSerialize& output) { return copyDictionary()->serialize(output); }

namespace {
u32 number(const ZLKDictionary& row, const char* key) {
  const auto* const value = _ZLKDynamicCast<ZLKNumber>(row.getObject(key));
  return value ? static_cast<u32>(value->getValue()) : 0;
}

Ref<Table> read_table(const ZLKArray* rows) {
  ZLK_ASSERT(rows && rows->getCount() > 0, "aggressorTable && (aggressorTable->getCount() > 0)");
  const auto table = make<Table>();
  table->initWithCapacity(static_cast<u32>(rows->getCount()));
  for (const auto& object : *rows) {
    const auto* const row = _ZLKDynamicCast<ZLKDictionary>(object.get());
    ZLK_ASSERT(row, "aggressorTableEntry");
    const u32 rate = number(*row, "frequency"), divisor = number(*row, "sacDivisor"),
              width = number(*row, "noiseWidth");
    ZLK_ASSERT(rate, "linkRate");
    ZLK_ASSERT(divisor, "sacDivisor");
    ZLK_ASSERT(width, "noiseWidth");
    table->addRow(rate, {number(*row, "pllP"), number(*row, "pllN"), number(*row, "pllM")}, rate / divisor,
                  width);
  }
  return table;
}
}  // namespace

Ref<ZLKArray> read_aggressor_tables(const ZLKDictionary& display) {
  const auto* const tables = _ZLKDynamicCast<ZLKArray>(display.getObject("agile-clocking-data"));
  if (!tables || tables->getCount() == 0) {
    AV_LOG_FOR(AVClass::service, kAvError, __func__, "no agile-clocking-data");
    return nullptr;
  }
  const auto result = ZLKArray::withCapacity(tables->getCount());
  for (const auto& rows : *tables) result->setObject(read_table(_ZLKDynamicCast<ZLKArray>(rows.get())));
  return result;
}

Table& aggressor_table(const ZLKArray& tables, std::size_t mode) {
  auto* const table = _ZLKDynamicCast<Table>(tables.getObject(mode));
  ZLK_ASSERT(table, "table", "Invalid aggressor table entry");
  return *table;
}
