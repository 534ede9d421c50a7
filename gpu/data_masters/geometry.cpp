#include "gpu/data_masters/geometry.h"

#include "gpu/hardware/gpu.h"

namespace {
constexpr struct {
  u32 offset;  // offset in GpuGeometryState
  u32 result, vertex, pixel;
} kGeometryRegisters[] = {
    {offsetof(GpuGeometryState, value_172d0), 0x172D0, 0x172D0, 0x172D8},
    {offsetof(GpuGeometryState, value_172a0), 0x172A0, 0x172A0, 0x172A8},
    {offsetof(GpuGeometryState, value_14580), 0x14580, 0x14570, 0x14578},
    {offsetof(GpuGeometryState, value_14530), 0x14530, 0x14520, 0x14528},
    {offsetof(GpuGeometryState, value_172c0), 0x172C0, 0x172C0, 0x172C8},
    {offsetof(GpuGeometryState, value_17260), 0x17260, 0x17260, 0x17280},
    {offsetof(GpuGeometryState, value_172b0), 0x172B0, 0x172B0, 0x172B8},
    {offsetof(GpuGeometryState, value_17200), 0x17200, 0x17200, 0x17230},
};
constexpr u32 k32BitResultRegister = 0x14580;  // a register of only 32 bits

u64 value_at(const GpuGeometryState& state, u32 offset) {
  u64 value;
  __builtin_memcpy(&value, reinterpret_cast<const u8*>(&state) + offset, sizeof value);
  return value;
}
}  // namespace

void save_geometry(GpuGeometryState& state) {
  for (const auto& [offset, result, vertex, pixel] : kGeometryRegisters) {
    const u64 address = kpqGpu.base + result;
    const u64 value = result == k32BitResultRegister ? read_register32(address) : read_register64(address);
    __builtin_memcpy(reinterpret_cast<u8*>(&state) + offset, &value,
                     result == k32BitResultRegister ? sizeof(u32) : sizeof value);
  }
}

void update_page_count(GpuGeometryState& state) {
  state.pages += static_cast<u32>(state.value_14580) + 4 * static_cast<u32>(state.value_14530);
}

// Loads the saved geometry into the registers of vertex or pixel work, which differ. kGeometryRegisters contains the
// addresses of most of them; for the others, the register for pixel work is 8 bytes after that for vertex work.
void load_geometry(const GpuGeometryState& state, GpuDataMaster side) {
  const u64 displacement = side == kPixel ? 8 : 0;
  write(kpqGpu, WordRegister<0x14560, u64>{state.value_14560 & ~kIgnoredAddressBits}, displacement);
  for (const auto& [offset, result, vertex, pixel] : kGeometryRegisters)
    write_register64(kpqGpu.base + (side == kPixel ? pixel : vertex), value_at(state, offset));
  write(kpqGpu, WordRegister<0x14550>{1}, displacement);
  write(kpqGpu, WordRegister<0x14510>{1}, displacement);
}
