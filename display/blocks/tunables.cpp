#include "display/blocks/tunables.h"

#include <algorithm>

#include "display/library/log.h"

namespace GXV {
namespace {
constexpr std::string_view kNames[UPBlock_Tunables_v1::kPanels] = {
    "DisplayLarge",   "DisplaySmall",   "DispTargetWx71", "DispTargetWx72",
    "DispTargetWx77", "DispTargetWx78", "DispTargetWx79"};

struct Tunable {
  u32 offset;
  std::array<u32, UPBlock_Tunables_v1::kPanels> values;  // by panel
};
constexpr Tunable for_all(u32 offset, u32 value) {
  Tunable tunable{offset, {}};
  tunable.values.fill(value);
  return tunable;
}

constexpr Tunable kTunables[] = {
    {0x4603C, {0x17001C0, 0x144018A, 0x16001AE, 0x18C01E4, 0x16001AE, 0x18C01E4, 0x1F6019A}},
    for_all(0x46040, 0x1210),
    {0x4802C, {0x1C00170, 0x18A0144, 0x1AE0160, 0x1E4018C, 0x1AE0160, 0x1E4018C, 0x19A01F6}},
    {0x48030, {0x350070, 0x3B0070, 0x370070, 0x310080, 0x370070, 0x310080, 0x2700A0}},
    for_all(0x48034, 0x10008),
    for_all(0x48038, 0x10008),
};
static_assert(std::ranges::is_sorted(kTunables, {}, &Tunable::offset));
}  // namespace

bool UPBlock_Tunables_v1::select(std::string_view panel) {
  const auto* const found = std::ranges::find_if(kNames, [&](auto name) { return name.starts_with(panel); });
  panel_ = static_cast<u32>(found - kNames);
  return panel_ < kPanels;
}

void UPBlock_Tunables_v1::write_tunables() {
  log_error("GXV: Writing tunables with target %d\n", panel());
  for (const auto& [offset, values] : kTunables) stream_.write_direct(offset, {&values[panel_], 1});
}

}  // namespace GXV
