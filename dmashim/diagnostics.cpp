// Registers that the crash dump shows.
#include "dmashim/dump.h"
#include "dmashim/shims.h"

constinit HostMemory power_registers;

namespace {
template <u64 offset_in_window>
union AxiRegister {
  static constexpr u64 offset = offset_in_window;
  u32 word = 0;
};
using AxiErrorStatus = AxiRegister<0xFC004>;
using AxiWriteAddress = AxiRegister<0xFC008>;
using AxiWriteId = AxiRegister<0xFC00C>;
using AxiReadAddress = AxiRegister<0xFC010>;
using AxiReadId = AxiRegister<0xFC014>;
}  // namespace

void shim_dump_axi_errors() {
  for (u32 i = 0; i < kShims; ++i) {
    if (!shim_is_active(i)) continue;
    const Registers registers = shims[i].window;
    const u32 status = read<AxiErrorStatus>(registers).word;
    if (status)
      dump_printf(
          "Shim machine check: AXI_Error_Status 0x%08x  AWADDR 0x%08x AWID 0x%08x ARADDR 0x%08x ARID 0x%08x",
          status, read<AxiWriteAddress>(registers).word, read<AxiWriteId>(registers).word,
          read<AxiReadAddress>(registers).word, read<AxiReadId>(registers).word);
  }
}

void dump_power_registers() {
  const RegisterWindow* const devices[] = {&fabric,          &shims[2].window, &shims[0].window,
                                           &shims[1].window, &shims[4].window, &shims[3].window,
                                           &power_manager};
  int number = 0;
  for (const RegisterWindow* device : devices) {
    if (!device->rdi_mapped)
      dump_printf("Device %d not mapped, pbase=%p\n", number, reinterpret_cast<void*>(device->base));
    ++number;
  }
  if (!power_manager.rdi_mapped) return dump_printf("PMGR_AON not mapped; skipping PS reg dump\n");
  const auto list = power_registers.bytes();
  if (list.empty()) return dump_printf("PS reg buffer not mapped; skipping PS reg dump\n");
  const std::span offsets(reinterpret_cast<const u32*>(list.data()), list.size() / sizeof(u32));
  for (const u32 offset : offsets)
    if (offset % 4 || u64{offset} + 4 > power_manager.size) return;  // not a list of registers
  for (const u32 offset : offsets)
    dump_printf("PMGR_AON[0x%x] = 0x%x\n", offset, read_register32(power_manager.base + offset));
}
