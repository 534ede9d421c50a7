#include "kernel/native/registers.h"

#include <algorithm>
#include <stdexcept>
#include <string>
#include <vector>

#include "kernel/devices/registers.h"
#include "kernel/memory/vm.h"
#include "kernel/native/hooks.h"

unsigned native_register_accesses;

namespace {
constexpr u64 kTicksPerRegisterAccess = 1;  // in ticks, including the driver's code between two accesses

std::vector<NativeRegisterWindow*> windows;

NativeRegisterWindow& window_at(u64 address) {
  ++native_register_accesses;
  for (NativeRegisterWindow* window : windows)
    if (address - window->base < window->size) return *window;
  throw std::runtime_error("no register at " + std::to_string(address));
}

template <typename Word>
Word read_register(u64 address) {
  NativeRegisterWindow& window = window_at(address);
  const Word value = static_cast<Word>(window.device.read(address - window.base, sizeof(Word)));
  if (native_pass_time) native_pass_time(kTicksPerRegisterAccess);
  return value;
}
template <typename Word>
void write_register(u64 address, Word value) {
  NativeRegisterWindow& window = window_at(address);
  window.device.write(address - window.base, sizeof(Word), value);
  if (native_pass_time) native_pass_time(kTicksPerRegisterAccess);
}
}  // namespace

NativeRegisterWindow::NativeRegisterWindow(u64 from, u64 bytes, soc::Device& model)
    : base(from), size(bytes), device(model) {
  windows.push_back(this);
}
NativeRegisterWindow::~NativeRegisterWindow() { std::erase(windows, this); }

u8 read_register8(u64 address) { return read_register<u8>(address); }
u16 read_register16(u64 address) { return read_register<u16>(address); }
u32 read_register32(u64 address) { return read_register<u32>(address); }
u64 read_register64(u64 address) { return read_register<u64>(address); }
void write_register8(u64 address, u8 value) { write_register(address, value); }
void write_register16(u64 address, u16 value) { write_register(address, value); }
void write_register32(u64 address, u32 value) { write_register(address, value); }
void write_register64(u64 address, u64 value) { write_register(address, value); }

// Physical addresses equal the addresses of the test program.
u64 _ksq_vm_map_device_memory(u64 physical, u64) { return physical; }
u64 KSQ_vm_virt_to_phys(const void* address) { return reinterpret_cast<u64>(address); }
KSQ_status KSQ_vm_virt_to_phys(const void* address, u64* physical) {
  *physical = reinterpret_cast<u64>(address);
  return KSQ_ST_OK;
}
