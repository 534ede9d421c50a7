// Eight scratch registers that firmware and host can both read and write. neural/protocol/boot.h describes their use.
#pragma once
#include "kernel/devices/window.h"
#include "neural/framework/objects/object.h"

class CPlatformGPIOManager : public CObject {
 public:
  static inline CPlatformGPIOManager* instance = nullptr;

  CPlatformGPIOManager(const char* name, CObject* parent);
  ~CPlatformGPIOManager() override { instance = nullptr; }

  u32 Read(u32 index) const { return read_register32(address(index)); }
  void Write(u32 index, u32 value) {
    memory_barrier();  // earlier changes of memory must be visible before the host reads the register
    write_register32(address(index), value);
  }
  void Info(PrintFunction out) const override;

 private:
  u64 address(u32 index) const { return registers_.base + 4 * index; }

  const Registers registers_;
};
