#include "soc/gpu/request_registers.h"

#include <algorithm>
#include <iterator>

namespace soc {
namespace {
constexpr u64 kRequestUnitControlRegister = 0x19028;

// Requests to the GPU, which completes them immediately. To show this, it clears the bits `clears` of the register
// `request`, or sets bit 0 of the register `answer`.
constexpr struct {
  u64 request;
  u64 clears;
  u64 answer;
} kHandshakes[] = {
    {0x17020, ~u64{0}, 0}, {0x14458, 1, 0},       {0x14460, 1, 0}, {0x145E8, 1, 0},
    {0x145F0, 1, 0},       {0x14638, 1, 0},       {0x14CE0, 1, 0}, {0x10188, 1, 0},
    {0x18030, 0, 0x18038}, {0x14448, 0, 0x14450}, {0x10D00, 1, 0},
};
}  // namespace

bool GpuRequestRegisters::is_awake() const { return !sleeps || get(kRequestUnitControlRegister) & 0xFF; }

u64 GpuRequestRegisters::read(u64 offset, int width) {
  const u64 value = RegisterStorage::read(offset, width);
  if (!is_awake()) return value;
  for (const auto& [request, clears, answer] : kHandshakes) {
    if (offset == request) return value & ~clears;
    if (offset == answer) return value | (get(request) & 1 || request == 0x18030);
  }
  return value;
}

}  // namespace soc
