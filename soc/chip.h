// A complete simulated coprocessor: the core, memory and the blocks that every image uses, connected to each other.
//
//   soc::Chip chip;                                   // the display coprocessor's addresses
//   std::ranges::copy(image, chip.ram.begin());
//   chip.start(chip::kRamAddress);
//   chip.host.on_message([&] { ... chip.host.receive() ... });
//   chip.core.run_until(soc::kSecond, [&] { return finished; });
//
// Add models of an image's own hardware with core.add_device(). The chip serves as their ChipInterface.
#pragma once
#include <deque>
#include <map>
#include <string>

#include "chip/memory_map.h"
#include "soc/chip_interface.h"
#include "soc/control_block.h"
#include "soc/core/core.h"
#include "soc/core_wrapper.h"
#include "soc/interrupt_controller.h"
#include "soc/link.h"
#include "soc/mailbox.h"
#include "soc/mailbox_peer.h"
#include "soc/power_manager.h"
#include "soc/probe.h"
#include "soc/storage.h"

namespace soc {

struct ChipOptions {
  u64 ram = chip::kRamAddress, ram_size = 64 << 20;  // both are multiples of 2 MiB
  u64 host_ram = chip::kHostRamAddress;              // start of the memory that the host shares
  u64 wrapper = chip::kDisplayWrapperAddress, wrapper_size = chip::kWrapperSize;
  u64 control_block = chip::kDisplayControlBlockAddress;
  u64 power_manager = chip::kPowerManagerAddress, power_manager_size = chip::kPowerManagerSize;
  std::vector<PowerManager::RegisterRange> power_states = {{0x10'0268, 0x10'0278}, {0x10'C000, 0x10'C020}};
  std::vector<PowerManager::RegisterRange> power_configurations = {};
  std::vector<chip::MailboxLink> links = {chip::kManagementLink, chip::kAlwaysOnLink};
  // Blocks that only store what is written
  std::vector<chip::MemoryWindow> windows = {std::begin(chip::kDisplayMemoryWindows),
                                             std::end(chip::kDisplayMemoryWindows)};
  std::size_t mailbox_depth = 64;  // in messages
  u32 core_type = chip::kCoreType;
  bool retention = true;  // the core keeps its state while it waits for interrupts
};

class Chip : public ChipInterface {
 public:
  Chip();
  explicit Chip(const ChipOptions& options);
  Chip(const Chip&) = delete;
  ~Chip() override;

  // Call this for the first start, and to restart the core after a power-down.
  void start(u64 entry, u64 argument = 0) {
    // Otherwise, a core without retention could lose its state before the firmware can save it.
    control_block.set(ControlBlock::Control::offset, 0, 8);
    core.start(entry, argument);
  }

  // Called when the core and the blocks that share its power supply have lost their power. A board clears the registers
  // of its own blocks here.
  std::function<void()> on_power_down;

  // From now on, each interrupt reaches the core after the time that `delay` returns. A real core that is busy handles
  // interrupts up to 100 µs late.
  void delay_interrupts(std::function<Time()> delay);

  // Adds a device that can only be accessed while the power manager supplies it, and loses its registers with its power.
  void add_device(u64 address, u64 size, Device& device, PowerSupply supply);

  Time now() const override { return core.now(); }
  u64 ticks() const override { return core.ticks(); }
  void schedule_after(Time delay, std::function<void()> event) override {
    core.schedule_after(delay, std::move(event));
  }
  void read_memory(u64 address, std::span<std::byte> to) const override;
  void write_memory(u64 address, std::span<const std::byte> from) override;
  void set_interrupt_line(u32 specifier, bool level) override {
    interrupts.set_interrupt_line(specifier, level);
  }

  const ChipOptions options;
  Core core;
  std::span<std::byte> ram;
  InterruptController interrupts;
  CoreRegisterWindow wrapper;
  ControlBlock control_block;
  PowerManager power_manager;
  FirmwareProbe probe;

 private:
  static constexpr u32 kMailboxLinkCount = 4;  // links of the mailbox block, numbered from 1

  void power_off();
  void connect_mailbox();
  void update_mailbox_lines();
  void add_devices(const ChipOptions& options);

  std::deque<MessageQueue> queues_;  // from the host, to the host, then one from each link
  std::map<u32, MailboxLink> links_;
  std::map<std::string, RegisterStorage, std::less<>> windows_;
  std::deque<PoweredDevice> powered_devices_;
  u64 irq_changes_ = 0;  // of the interrupt controller's output, while interrupts are delayed

 public:
  Mailbox mailbox, mailbox_host_side;
  MailboxPeer host;
  MailboxLink& link(u32 index);
  RegisterStorage& window(std::string_view name);
};

}  // namespace soc
