// Reads the amplifier's registers for diagnosis.
#include "hub/audio/amplifier/chip.h"
#include "hub/audio/amplifier/registers.h"
#include "hub/audio/failure.h"

namespace {
struct DumpRange {
  u16 first, count;
};
constexpr DumpRange kDumpRanges[] = {
    {0x0000, 5},  {0x0020, 1}, {0x0200, 1},  {0x0400, 5},  {0x0428, 3},  {0x0500, 1},  {0x0800, 2},
    {0x0C04, 2},  {0x1004, 1}, {0x1010, 8},  {0x1090, 8},  {0x1400, 5},  {0x1440, 5},  {0x1480, 1},
    {0x14C0, 8},  {0x1804, 9}, {0x1C00, 1},  {0x2000, 1},  {0x2024, 1},  {0x2400, 1},  {0x2408, 15},
    {0x2800, 11}, {0x3C00, 6}, {0x4400, 5},  {0x442C, 3},  {0x4480, 2},  {0x4528, 1},  {0x4580, 12},
    {0x4800, 5},  {0x5004, 1}, {0x5010, 8},  {0x5090, 8},  {0x5800, 1},  {0x5810, 1},  {0x5840, 10},
    {0x5880, 16}, {0x5A04, 1}, {0x5C00, 1},  {0x5C0C, 11}, {0x5C68, 16}, {0x7000, 5},  {0x7400, 5},
    {0x7800, 4},  {0x8000, 9}, {0x8200, 1},  {0x8300, 3},  {0x8410, 3},  {0x8420, 8},  {0x8464, 10},
    {0x8850, 1},  {0x9000, 3}, {0x9010, 1},  {0x9020, 1},  {0x9200, 1},  {0x9300, 6},  {0x9410, 12},
    {0x9464, 10}, {0x9850, 1}, {0xA004, 4},  {0xB010, 1},  {0xB030, 1},  {0xB400, 16}, {0xB440, 16},
    {0xB480, 16}, {0xB4C0, 2}, {0xC004, 14},
};
static_assert(std::size(kDumpRanges) == 66);
constexpr u32 kDumpHeaderSize = 7;
constexpr u32 dump_size() {
  u32 size = kDumpHeaderSize;
  for (const DumpRange& range : kDumpRanges) size += 2 * sizeof(u32) + range.count * sizeof(u32);
  return size;
}
}  // namespace

static_assert(AmplifierChip::kDumpSize == dump_size());

// Registers that cannot be read or have no power are left out. The dump takes long, so other run loop work must
// continue meanwhile.
IoStatus AmplifierChip::getAmpRegisterDump(Writer& out) const {
  constexpr u32 kFirstCommonCircuitRegister = 0x3C00, kMaxSize = 16;
  constexpr u8 kFormat[] = {4, 4, 4};
  if (!low_power_ && !isDeviceReady())
    return log_node_failure(FailureKind::condition, "isDeviceReady()", IoStatus::no_device);
  if (out.remaining() < kDumpSize) return log_node_failure(IoStatus::bad_argument);
  std::ranges::fill(out.free_space().first(kDumpSize), u8{0});  // the dump always has the same size
  out.write(kFormat);
  u8* const length = out.free_space().data();
  out.skip(sizeof(u32));
  const std::size_t start = out.used();
  for (const auto& [first, count] : kDumpRanges) {
    u32 values[kMaxSize];
    run_loop_->run_pending_events();
    if (first >= kFirstCommonCircuitRegister && !power_.are_common_circuits_on()) continue;
    if (amplifier::_readMultipleRegisters(first, std::span(values).first(count)) != IoStatus::ok) continue;
    out.write(u32{first});
    out.write(u32{count});
    out.write(values, count * sizeof(u32));
  }
  const u32 written = static_cast<u32>(out.used() - start);
  std::memcpy(length, &written, sizeof written);
  out.skip(kDumpSize - kDumpHeaderSize - written);
  return IoStatus::ok;
}
