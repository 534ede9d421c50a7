#include "neural/engine/hardware/tunable_tables.h"

#include <array>

#include "neural/framework/platform/devices.h"

namespace {
using Entry = sTunableTable::Entry;

constexpr Entry kBorrelTunableEntries[] = {
    {0x51C20, 0, 0},
    {0, 0x40000, 0x40000},  // upper half of the 64-bit register at 0x51C20; sets its bit 50
    {0x140040, 0, 0},
    // Upper half of the 64-bit register at 0x140040; writes the value 4 to the field in its bits 32 to 34.
    {0, 7, 4},
};
// These entries are free for the settings of a real chip. Until then, they repeat values that the interrupt controller's
// driver writes.
constexpr Entry kWrapperTunableEntries[] = {{0xC00, ~0u, 10}, {0xC04, ~0u, 10}};
constexpr Entry kControlTunableEntries[] = {
    {0xC, 1, 0}, {0x10, 0xFF, 0x10}, {0x14, 0xFF, 0x10}, {0x18, 0xFF, 0x60}, {0x1C, 0xFF, 0x60}};

// Two settings for each of the eight queues. The entries before them are free for further settings of a real engine:
// they change nothing, and only access a register that is known to exist.
constexpr u32 kQueueCount = 8;
template <u32 others>
constexpr auto make_engine_tunables() {
  std::array<Entry, 2 * kQueueCount + others> entries{};
  auto next = entries.begin();
  for (u32 i = 0; i < others; ++i) *next++ = {0x14008, 0, 0};
  for (u32 queue = 0; queue < kQueueCount; ++queue)
    for (const u32 offset : {0x14008, 0x1400C}) *next++ = {offset + queue * 0x80, 0xFF, 0x10};
  return entries;
}
constexpr auto kEngineTunablesOfSet0 = make_engine_tunables<18>();
constexpr auto kEngineTunablesOfSet3 = make_engine_tunables<19>();

constexpr u64 kBorrelBase = 0x2'2900'0000, kWrapperBase = 0x2'2940'0000, kControlBase = 0x2'2984'0000,
              kEngineBase = 0x2'29C0'0000;
constinit RegisterWindow borrel{kBorrelBase, 0x14'0048}, wrapper{kWrapperBase, 0xC08},
    control{kControlBase, 0x50}, engine{kEngineBase, 0x2'0000};

constexpr sTunableTable kTablesOfSet0[] = {{"QTX", kEngineBase, engine, kEngineTunablesOfSet0}};
constexpr sTunableTable kTablesOfSet3[] = {{"vrbCtrl", kControlBase, control, kControlTunableEntries},
                                           {"QTX", kEngineBase, engine, kEngineTunablesOfSet3}};
}  // namespace

constinit const TunableSet kTunableSets[2] = {{0, kTablesOfSet0}, {3, kTablesOfSet3}};
constinit const sTunableTable kBorrelTunables{"CJQ_BORREL", kBorrelBase, borrel, kBorrelTunableEntries};
constinit const sTunableTable kWrapperTunables{"CJQWRAP", kWrapperBase, wrapper, kWrapperTunableEntries};

u32 tunable_set_number(eQtxVersionID version) {
  static constexpr u8 kSets[] = {0, 3,  0, 1, 0, 3,  0,  3, 4, 0, 3, 4, 6, 7,
                                 9, 10, 0, 3, 4, 12, 13, 0, 3, 4, 6, 0, 0};
  static_assert(std::size(kSets) == 27);
  return version < std::size(kSets) ? kSets[version] : kNoTunables;
}
