// Writes error registers and power registers to the crash dump.
#include "dmashim/dump.h"
#include "dmashim/shim_registers.h"
#include "dmashim/shims.h"

constinit HostMemory power_registers;
constinit RegisterWindow power_manager;

// A shim that is not active is skipped before its registers are touched, and one whose status
// reads zero adds no text.
void shim_dump_axi_errors() {
  for (u32 i = 0; i < kShimCount; ++i) {
    if (!shim_is_active(i)) continue;
    const Registers registers = shims[i].window;
    const u32 status = read<AxiErrorStatus>(registers).word;
    if (!status) continue;
    dump_printf("Shim machine check: AXI_Error_Status 0x%08x  ", status);
    dump_printf("AWADDR 0x%08x AWID 0x%08x ", read<AxiWriteAddress>(registers).word,
                read<AxiWriteId>(registers).word);
    dump_printf("ARADDR 0x%08x ARID 0x%08x", read<AxiReadAddress>(registers).word,
                read<AxiReadId>(registers).word);
  }
}

void dump_power_registers() {
  // The order defines the number printed below: 0 is the fabric, 1 is shim 2, 2 is shim 0, up to 6
  // for the power manager. Reordering the array changes what a number in a dump means.
  const RegisterWindow* const devices[] = {&fabric,          &shims[2].window, &shims[0].window,
                                           &shims[1].window, &shims[4].window, &shims[3].window,
                                           &power_manager};
  for (int number = 0; const RegisterWindow* const device : devices) {
    if (!device->rdi_mapped)
      dump_printf("Device %d not mapped, pbase=%p\n", number, reinterpret_cast<void*>(device->base));
    ++number;
  }
  if (!power_manager.rdi_mapped) {
    dump_printf("PMGR_AON not mapped; skipping PS reg dump\n");
    return;
  }
  if (!power_registers.is_mapped()) {
    dump_printf("PS reg buffer not mapped; skipping PS reg dump\n");
    return;
  }
  const auto list = power_registers.bytes();
  // The division drops an incomplete last entry: 10 bytes give two offsets.
  const std::span offsets(reinterpret_cast<const u32*>(list.data()), list.size() / sizeof(u32));
  // The whole list is checked before the first register is read, so one bad entry suppresses all
  // of it. The sum is 64 bits wide because 0xfffffffc + 4 would wrap to 0 in 32 bits and pass.
  for (const u32 offset : offsets)
    if (offset % 4 || u64{offset} + 4 > power_manager.size) return;  // not a valid list of registers
  for (const u32 offset : offsets)
    dump_printf("PMGR_AON[0x%x] = 0x%x\n", offset, read_register32(power_manager.base + offset));
}
