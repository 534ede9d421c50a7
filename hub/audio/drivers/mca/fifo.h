// FIFOs of the serial units. Four units belong to the ports and twelve to the audio processor. Each unit has a
// receiving and a transmitting FIFO, which have the same number as the unit.
#pragma once
#include "hub/audio/drivers/component.h"
#include "hub/audio/drivers/windows.h"

namespace mca {
struct FifoConfiguration {
  u8 sample_bytes, shift;
  u8 threshold;  // only for transmitters of a port
  bool flag;
};

class Fifo final : public ConfiguredComponent<FifoConfiguration> {
 public:
  enum Owner : u8 { port, processor };
  constexpr Fifo(Owner owner, u32 number, bool transmits)
      : ConfiguredComponent(component_id_of(owner, number, transmits), type_of(owner, transmits)),
        owner_(owner),
        transmits_(transmits),
        registers_(owner == port ? AudioRegisterWindow::serial_fifos : AudioRegisterWindow::krov_fifos,
                   0x4000 * number) {}

  u32 get_level() const;
  u32 get_depth() const;
  IoStatus read(u32& word) const;  // only for a receiving FIFO
  IoStatus write(u32 word) const;  // only for a transmitting FIFO

 private:
  static constexpr u32 component_id_of(Owner owner, u32 number, bool transmits) {
    if (owner == port) return make_paired_block_id('fi0a', number);
    return transmits ? make_block_id('ltf0', 'lt10', number) : make_block_id('lrf0', 'lr10', number);
  }
  static constexpr u32 type_of(Owner owner, bool transmits) {
    if (owner == port) return transmits ? 'tfif' : 'rfif';
    return transmits ? 'letf' : 'lerf';
  }

  bool supports_threshold() const { return owner_ == port && transmits_; }
  bool is_valid(const FifoConfiguration& configuration) const override;
  IoStatus perform_configure() override;
  IoStatus perform_reset() override;
  IoStatus set_hardware_powered(bool on) override;

  const Owner owner_;
  const bool transmits_;
  const SoCBusHandler registers_;
};

struct FifoPair {
  constexpr FifoPair(Fifo::Owner owner, u32 number)
      : receiver(owner, number, false), sender(owner, number, true) {}
  Fifo& component_for_direction(bool transmits) { return transmits ? sender : receiver; }

  Fifo receiver, sender;
};
extern std::array<FifoPair, 4> port_fifos;  // indexed by the number of the serial unit
extern std::array<FifoPair, 12> processor_fifos;
}  // namespace mca
