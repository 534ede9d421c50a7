// Switches and configures the blocks of clock_table.h.
#pragma once
#include "hub/audio/drivers/clock_table.h"
#include "hub/audio/drivers/component.h"

// A clock or power domain. It is on while it has users. A power domain that is on counts as a user of its parent.
class ClockBlock final : public ConfiguredComponent<ClockBlockSetting> {
 public:
  constexpr explicit ClockBlock(const ClockBlockDescriptor& descriptor)
      : ConfiguredComponent(descriptor.id, descriptor.kind.type, descriptor.setting),
        descriptor_(descriptor) {}

  // Switches only the clock of a power domain, for users that do not need the domain's power. Users are counted. While
  // enable() has switched the power on, the clock runs in any case.
  IoStatus clockEnable(bool on);
  bool isClockEnabled() const { return clock_users_; }
  bool isClockOn() const { return isClockEnabled() || isEnabled(); }

  IoStatus switch_off_if_unused();

  // These functions read the current values from the register.
  IoStatus getFrequency(u32& frequency) const;
  IoStatus getSource(ClockBlockId& source) const;

 private:
  bool is_reference_counted() const override { return descriptor_.kind.on; }
  bool is_valid(const ClockBlockSetting& setting) const override;
  IoStatus perform_init() override;
  IoStatus perform_configure() override;
  IoStatus perform_enable(bool on) override;
  IoStatus perform_reset() override;  // switches the block on for the duration of its reset

  SoCBusHandler registers() const { return SoCBusHandler(descriptor_.window, descriptor_.offset); }
  IoStatus change(u32 mask, u32 bits) const;
  IoStatus set_level(u32 level) const;
  IoStatus switch_block_and_parent(u32 off, u32 on_level, bool on);
  IoStatus find_input(const ClockBlockSetting& setting, u32& selector) const;
  IoStatus find_divider(u32 frequency, u32& divider) const;
  IoStatus read_input(const ClockInput*& input, u32& divider) const;

  const ClockBlockDescriptor& descriptor_;
  UserCount clock_users_;
};

ClockBlock& clock_block(ClockBlockId block);
std::span<ClockBlock> clock_blocks(ClockBlockId first, ClockBlockId last);

// If the image has restarted while it used audio hardware, the clocks and power domains are still on.
void switch_off_unused_clock_blocks();

inline IoStatus enable(ClockBlockId block, bool on) { return clock_block(block).enable(on); }
// Switches the blocks on in this order and off in reverse. If one fails, the previous ones are switched back.
IoStatus enable(std::span<const ClockBlockId> blocks, bool on);

struct ClockSetup {
  ClockBlockId clock;
  ClockBlockSetting setting;
};
inline IoStatus configure(const ClockSetup& setup) {
  return clock_block(setup.clock).reconfigure(bytes_of(setup.setting));
}
IoStatus configure(std::span<const ClockSetup> setups);
