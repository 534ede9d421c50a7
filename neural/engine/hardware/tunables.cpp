#include "neural/engine/hardware/tunables.h"

#include <algorithm>

#include "neural/engine/hardware/tunable_tables.h"
#include "neural/framework/platform/devices.h"
#include "neural/framework/reports/trace_buffer.h"

namespace {
constexpr u32 kMaxSavedValues = 100;

Registers registers_of(const sTunableTable& table) {
  KSQ_require(KSQ_dev_map_registers(&table.registers));
  return table.registers;
}
}  // namespace

TunableManager* TunableManager::Create(eQtxVersionID version, CObject* parent) {
  const u32 set = tunable_set_number(version);
  return set == kNoTunables ? new TunableManager("dummy", parent, 0) : new Y59TunableManager(set, parent);
}

TunableManager::TunableManager(const char* name, CObject* parent, u32 capacity)
    : CObject(name, parent), capacity_(capacity), loaded_(capacity ? new SavedValue[capacity] : nullptr) {
  ZQM_ASSERT_TEXT(!mInstance, "mInstance == __null");
  mInstance = this;
}

bool TunableManager::has_tunables() {
  if (capacity_) return true;
  ZQM_WARNING(*this, "Current QTX doens't have tunables!");
  return false;
}

void TunableManager::WriteTunables(const sTunableTable& table) {
  if (!has_tunables()) return;
  NEURAL_TRACE(*this, "Write tunable table [%s] base_addr=%#lx tunable_cnt=%d", table.name, table.base,
               static_cast<u32>(table.entries.size()));
  const Registers registers = registers_of(table);
  u32 number = 0;
  for (const auto& [offset, mask, value] : table.entries) {
    const u64 address = registers.base + offset;
    const u32 old = read_register32(address), written = value | (old & ~mask);
    write_register32(address, written);
    NEURAL_TRACE(*this, "[%d] addr=(%#lx) value=(%#x, %#x, %#x)", number++, table.base + offset, old, written,
                 read_register32(address));
  }
}

void TunableManager::LoadTunables(const sTunableTable& table, bool reset) {
  if (!has_tunables()) return;
  if (reset) {
    size_ = 0;
    is_complete_ = false;
  }
  NEURAL_TRACE(*this, "Load tunable table [%s] base_addr=%#lx tunable_cnt=%d", table.name, table.base,
               static_cast<u32>(table.entries.size()));
  const Registers registers = registers_of(table);
  for (const auto& entry : table.entries) {
    if (size_ == capacity_) {
      ZQM_MESSAGE("mLoadedTunablesSize=%d, mLoadedTunablesSizeMax=%d", size_, capacity_);
      zqm_assertion_failed(__FILE_NAME__, __LINE__, "0");
    }
    const u64 address = registers.base + entry.offset;
    loaded_[size_] = {address, read_register32(address)};
    NEURAL_TRACE(*this, "[%d] addr:value=(%#lx:%#x)", size_, physical_address(address), loaded_[size_].value);
    ++size_;
  }
}

void TunableManager::ReloadTunables() {
  if (!has_tunables()) return;
  if (!is_complete_) {
    ZQM_ERROR(*this, "Tunable is not loaded!\n");
    return;
  }
  NEURAL_TRACE(*this, "---------- RELOAD TUNABLES ----------");
  for (const SavedValue& loaded : std::span(loaded_.get(), size_)) {
    write_register32(loaded.address, loaded.value);
    NEURAL_TRACE(*this, "[%d] addr:value=(%#lx:%#x)", static_cast<u32>(&loaded - loaded_.get()),
                 physical_address(loaded.address), loaded.value);
  }
  NEURAL_TRACE(*this, "-------------------------------------");
}

Y59TunableManager::Y59TunableManager(u32 number, CObject* parent)
    : TunableManager("Vx9TunableMgr", parent, kMaxSavedValues) {
  NEURAL_TRACE(*this, "[Vx9] Tunable manager version %d", number);
  const auto* const set = std::ranges::find(kTunableSets, number, &TunableSet::number);
  ZQM_ASSERT_TEXT(set != std::end(kTunableSets), "0");
  Y59TunableManager::Reset();
  for (const auto& table : set->engine) WriteTunables(table);
  for (const auto& table : set->engine) LoadTunables(table, &table == &set->engine.front());
  CompleteLoading();
}

void Y59TunableManager::Reset() {
  writeCjqBorrel();
  WriteTunables(kWrapperTunables);
}

void Y59TunableManager::writeCjqBorrel() {
  const auto entries = kBorrelTunables.entries;
  ZQM_ASSERT_TEXT(entries.size() % 2 == 0, "mTunableTable_CjqBorrel->regSettingsSize % 2 == 0");
  const Registers registers = registers_of(kBorrelTunables);
  for (u32 i = 0; i < entries.size(); i += 2) {
    const auto &low = entries[i], &high = entries[i + 1];
    const u64 mask = u64{high.mask} << 32 | low.mask, value = u64{high.value} << 32 | low.value;
    const u64 address = registers.base + low.offset;
    const u64 old = read_register64(address), written = value | (old & ~mask);
    write_register64(address, written);
    NEURAL_TRACE(*this, "[%d] addr=(%#lx) value=(%#llx, %#llx, %#llx)", i / 2, physical_address(address),
                 0ull + old, 0ull + written, 0ull + read_register64(address));
  }
}
