#include "soc/chip.h"

#include <algorithm>
#include <stdexcept>

#include "chip/probe.h"
#include "soc/core/hex.h"

namespace soc {

namespace {

std::deque<MessageQueue> make_queues(std::size_t count, std::size_t depth) {
  std::deque<MessageQueue> queues;
  while (queues.size() < count) queues.emplace_back(depth);
  return queues;
}

std::vector<MessageQueue*> pointers_to(std::deque<MessageQueue>& queues, std::size_t count) {
  std::vector<MessageQueue*> pointers;
  for (std::size_t i = 0; i < count; ++i) pointers.push_back(&queues[i]);
  return pointers;
}

std::span<std::byte> memory_of(const Core& core, u64 address, u64 size) {
  const auto bytes = core.memory(address, size);
  if (bytes.size() != size) throw std::runtime_error("a device reaches for memory at " + hex(address));
  return bytes;
}

}  // namespace

Chip::Chip(const ChipOptions& chosen)
    : options(chosen),
      core({.identification = chip::core_identification(options.core_type), .retention = options.retention}),
      ram(core.add_memory(options.ram, options.ram_size)),
      wrapper(interrupts),
      control_block(options.retention),
      power_manager(options.power_states, options.power_configurations),
      probe(core),
      queues_(make_queues(2 + kMailboxLinkCount, options.mailbox_depth)),
      mailbox(pointers_to(queues_, queues_.size())),
      mailbox_host_side(pointers_to(queues_, 2)),
      host(queues_[0], queues_[1]) {
  interrupts.irq = [this](bool level) { core.set_irq(level); };
  interrupts.fiq = [this](bool level) { core.set_fiq(level); };
  core.timer_line = [this](bool level) { interrupts.set_interrupt_line(chip::kTimerInterrupt, level); };
  core.on_wait = [this] {
    const SleepMode mode = control_block.sleep_mode();
    if (mode == SleepMode::off) power_off();
    return mode;
  };
  connect_mailbox();
  add_devices(options);
}

Chip::Chip() : Chip(ChipOptions()) {}

Chip::~Chip() = default;

MailboxLink& Chip::link(u32 index) { return links_.at(index); }

RegisterStorage& Chip::window(std::string_view name) { return windows_.find(name)->second; }

void Chip::delay_interrupts(std::function<Time()> delay) {
  interrupts.irq = [this, delay = std::move(delay)](bool level) {
    const u64 change = ++irq_changes_;
    if (!level) return core.set_irq(false);
    core.schedule_after(delay(), [this, change] {
      if (change == irq_changes_) core.set_irq(true);
    });
  };
}

void Chip::read_memory(u64 address, std::span<std::byte> to) const {
  core.check_cache_clean(address, to.size());
  std::ranges::copy(memory_of(core, address, to.size()), to.begin());
}
void Chip::write_memory(u64 address, std::span<const std::byte> from) {
  std::ranges::copy(from, memory_of(core, address, from.size()).begin());
}

void Chip::add_device(u64 address, u64 size, Device& device, PowerSupply supply) {
  power_manager.connect(supply.power_state, [&device] { device.power_off(); });
  core.add_device(address, size, powered_devices_.emplace_back(device, [this, supply] {
    power_manager.check_power_on(supply.power_state, supply.clock);
  }));
}

void Chip::power_off() {
  interrupts.power_off();
  mailbox.power_off();
  mailbox_host_side.power_off();
  wrapper.clear();
  control_block.clear();
  if (on_power_down) on_power_down();
}

void Chip::connect_mailbox() {
  const auto update = [this] { update_mailbox_lines(); };
  for (MessageQueue& queue : queues_) queue.on_change = update;
  mailbox.on_mask_change = update;
}

void Chip::update_mailbox_lines() {
  interrupts.set_interrupt_line(chip::kInboxInterrupt, mailbox.has_reader_interrupt(0));
  interrupts.set_interrupt_line(chip::kInboxOverflowInterrupt, queues_[0].has_overflowed());
  interrupts.set_interrupt_line(chip::kInboxUnderflowInterrupt, queues_[0].has_underflowed());
  interrupts.set_interrupt_line(chip::kOutboxNotFullInterrupt, mailbox.is_writer_interrupt_pending(1));
  interrupts.set_interrupt_line(chip::kOutboxOverflowInterrupt, queues_[1].has_overflowed());
  interrupts.set_interrupt_line(chip::kOutboxUnderflowInterrupt, queues_[1].has_underflowed());
  for (u32 link = 1; link <= kMailboxLinkCount; ++link)
    interrupts.set_interrupt_line(chip::link_interrupt(link), mailbox.has_reader_interrupt(1 + link));
}

void Chip::add_devices(const ChipOptions& options) {
  core.add_device(options.wrapper, options.wrapper_size, wrapper);
  core.add_device(options.wrapper + chip::kMailboxOffset, chip::kMailboxSize, mailbox);
  core.add_device(options.wrapper + chip::kMailboxHostSideOffset, chip::kMailboxSize, mailbox_host_side);
  core.add_device(options.control_block, chip::kControlBlockSize, control_block);
  core.add_device(options.power_manager, options.power_manager_size, power_manager);
  core.add_device(chip::kProbeAddress, chip::kProbeRegistersSize, probe);
  for (const chip::MailboxLink& at : options.links) {
    const auto [link, added] = links_.try_emplace(at.index, queues_[1 + at.index], options.mailbox_depth,
                                                  interrupts, chip::link_space_interrupt(at.index));
    core.add_device(at.peer_window_address(), chip::kMailboxSize, link->second.window);
    core.add_device(at.doorbell, 4, link->second.doorbell);
  }
  for (const chip::MemoryWindow& window : options.windows)
    core.add_device(window.address, window.size, windows_[window.name]);
}

}  // namespace soc
