#include "neural/engine/hardware/identification.h"

#include <algorithm>

#include "neural/framework/objects/logger.h"
#include "neural/framework/platform/devices.h"
#include "neural/framework/platform/platform_environment.h"

namespace {
union ChipIdentification {
  static constexpr u32 offset = 0;
  u32 word = 0;
  Field32<16, 31> chip;
};
ChipIdentification read_chip_identification() {
  static const Registers registers = map_registers(neural_core_registers);
  return read<ChipIdentification>(registers);
}

struct Chip {
  u32 field, id, revision;
};
Chip identify_chip() {
  static constexpr Chip kChips[] = {{8, 9, 0},   {9, 11, 0},  {11, 10, 1}, {12, 12, 0},
                                    {13, 13, 0}, {14, 14, 0}, {15, 15, 0}, {17, 10, 0}};
  const auto* const known = std::ranges::find(kChips, +read_chip_identification().chip, &Chip::field);
  ZQM_ASSERT_TEXT(known != std::end(kChips), "Pre-Halm is not supported !!!");
  return *known;
}

// Some identifications cover several steppings, which the chip's minor revision distinguishes.
struct EngineVersions {
  u32 identification;
  eQtxVersionID version;  // used unless the minor revision selects one of `versions`
  int first_minor = 0;
  u8 count = 0;
  u8 versions[5] = {};
};
constexpr EngineVersions kEngineVersions[] = {
    {0x0008'0000, 4},
    {0x0008'0010, 5},
    {0x0009'0000, 1},
    {0x000B'0000, 2, 1, 1, {3}},
    {0x000B'0010, 6, 3, 2, {7, 8}},
    {0x000B'0020, 9, 3, 2, {10, 11}},
    {0x000C'0000, 12, 1, 4, {13, 12, 14, 15}},
    {0x000C'0010, 16, 3, 5, {17, 18, 16, 19, 20}},
    {0x000D'0000, 21, 3, 2, {22, 23}},
    {0x000D'0010, 24},
    {0x000E'0000, 25},
    {0x000F'0000, 26},
    {0x0011'0000, 0},
};
}  // namespace

u32 ChipRevGet() { return identify_chip().revision; }
u32 ChipIDGet() { return identify_chip().id; }

eQtxVersionID QtxVersionGet() {
  const auto* const known =
      std::ranges::find(kEngineVersions, read_chip_identification().word, &EngineVersions::identification);
  ZQM_ASSERT_TEXT(known != std::end(kEngineVersions), "Pre-Tamsin is not supported !!!");
  const int stepping = CPlatformEnvironment::instance->ChipMinorRev() - known->first_minor;
  return stepping >= 0 && stepping < known->count ? known->versions[stepping] : known->version;
}
