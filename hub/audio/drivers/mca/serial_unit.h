// Serial units transmit or receive samples in step with the frames. They come in pairs of a receiver and a transmitter
// with the same number: the ports have four pairs, the audio processor has twelve.
#pragma once
#include "hub/audio/drivers/mca/port.h"

namespace mca {
constexpr u32 kUnitsPerPort = 4, kSerialUnitCount = kUnitsPerPort + 12;

struct SerDesConfig {
  u8 bits;  // bits per channel
  u8 endian, edge, reserved = 0;
  u32 delay;  // in clock cycles
  // For receivers: masks of the two pins and the four serial units that can provide the samples. 0 for transmitters.
  u32 pins, sources;
  u64 channels;        // a bit for each channel
  ClockSource frames;  // the frame generator of a port (`internal`), or `none`
};

class SerDes final : public Unit<SerDesConfig> {
 public:
  constexpr SerDes(u32 number, bool transmits)
      : Unit(component_id_of(number), transmits ? u32{'tser'} : u32{'rser'}, registers_of(number, transmits),
             number < kUnitsPerPort ? power_domain_of_port(number / 2) : ClockBlockId::krov),
        transmits_(transmits) {}

 private:
  static constexpr u32 component_id_of(u32 number) {
    return number < kUnitsPerPort ? make_paired_block_id('mc0a', number)
                                  : make_paired_block_id('lc0a', number - kUnitsPerPort);
  }
  static constexpr SoCBusHandler registers_of(u32 number, bool transmits) {
    const u32 unit = (number % 2 ? 0x400 : 0x200) + (transmits ? 0x100 : 0);
    if (number < kUnitsPerPort) return registers_of_port(number / 2, unit);
    return SoCBusHandler(AudioRegisterWindow::krov_serial, 0x800 * ((number - kUnitsPerPort) / 2) + unit);
  }

  bool is_valid(const SerDesConfig& configuration) const override;
  void write_settings() const override;
  IoStatus perform_reset() override;

  const bool transmits_;
};

struct SerDesPair {
  constexpr explicit SerDesPair(u32 number) : receiver(number, false), sender(number, true) {}
  SerDes& component_for_direction(bool transmits) { return transmits ? sender : receiver; }

  SerDes receiver, sender;
};
// First the four pairs of the ports, then those of the audio processor.
extern std::array<SerDesPair, kSerialUnitCount> serial_units;
}  // namespace mca
