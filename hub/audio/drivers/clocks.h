// Switching and setting the blocks of clock_table.h.
#pragma once
#include "hub/audio/drivers/clock_table.h"
#include "hub/audio/drivers/component.h"

// The first user switches it on, the last one off, and its domain's parents with it.
class ClockBlock final : public ConfiguredComponent<BlockSetting> {
 public:
  constexpr explicit ClockBlock(const BlockRecord& record)
      : ConfiguredComponent(record.id, record.kind.type, record.setting), record_(record) {}

  // For a domain that need only keep its clock; counted as well, and power holds over it.
  IoStatus clockEnable(bool on);
  bool isClockEnabled() const { return clock_users_; }
  bool isClockOn() const { return isClockEnabled() || isEnabled(); }

  // As its register says
  IoStatus getFrequency(u32& frequency) const;
  IoStatus getSource(Block& source) const;

 private:
  bool is_counted() const override { return record_.kind.on; }
  bool is_valid(const BlockSetting& setting) const override;
  IoStatus perform_init() override;
  IoStatus perform_configure() override;
  IoStatus perform_enable(bool on) override;
  IoStatus perform_reset() override;  // a domain has power meanwhile

  SoCBusHandler registers() const { return SoCBusHandler(record_.window, record_.offset); }
  IoStatus change(u32 mask, u32 bits) const;
  IoStatus set_level(u32 level) const;
  IoStatus switch_between(u32 off, u32 on_level, bool on);
  IoStatus find_input(const BlockSetting& setting, u32& selector) const;
  IoStatus find_divider(u32 frequency, u32& divider) const;
  IoStatus read_input(const ClockInput*& input, u32& divider) const;

  const BlockRecord& record_;
  UseCount clock_users_;
};

ClockBlock& clock_block(Block block);
std::span<ClockBlock> clock_blocks(Block first, Block last);

inline IoStatus enable(Block block, bool on) { return clock_block(block).enable(on); }
// On in this order, off in the other; all or none of them.
IoStatus enable(std::span<const Block> blocks, bool on);

struct ClockChoice {
  Block clock;
  BlockSetting setting;
};
inline IoStatus configure(const ClockChoice& choice) {
  return clock_block(choice.clock).reconfigure(bytes_of(choice.setting));
}
IoStatus configure(std::span<const ClockChoice> choices);
