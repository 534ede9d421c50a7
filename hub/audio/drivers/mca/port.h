// The two serial audio ports. Each has generators for its clock and its frames, and pins for these signals and for
// data.
#pragma once
#include <array>

#include "hub/audio/drivers/mca/unit.h"

namespace mca {
constexpr u32 kPortCount = 2;
constexpr u32 kPortStride = 0x4000;  // distance between the registers of two ports
constexpr ClockBlockId power_domain_of_port(u32 port) {
  return port ? ClockBlockId::mca1 : ClockBlockId::mca0;
}
constexpr SoCBusHandler registers_of_port(u32 port, u32 start = 0) {
  return SoCBusHandler(AudioRegisterWindow::serial_audio, kPortStride * port + start);
}

// Source of a clock
struct ClockSource {
  enum Kind : u32 {
    none = 0,
    internal = 2,  // a master clock or generator, selected by `number`
    port = 4,      // a pin of port `number`
    external = 8,  // any external clock
  };
  Kind kind = none;
  u32 number = 0;
};

struct ClockGenConfig {
  u32 divisor;
  ClockSource source;  // if its kind is `internal`, its number must be that of this generator's port
};
class ClockGen final : public Unit<ClockGenConfig> {
 public:
  constexpr explicit ClockGen(u32 port)
      : Unit('ckg0' + port, 'ckg ', registers_of_port(port, 0x000), power_domain_of_port(port)),
        port_(port) {}

 private:
  bool is_valid(const ClockGenConfig& configuration) const override;
  void write_settings() const override;

  const u32 port_;
};

struct SyncGenConfig {
  std::array<u16, 2> flags;
  std::array<u32, 2> phases;  // lengths of the two phases of a frame, in clock cycles
  ClockSource source;
};
class SyncGen final : public Unit<SyncGenConfig> {
 public:
  constexpr explicit SyncGen(u32 port)
      : Unit('syn0' + port, 'syn ', registers_of_port(port, 0x100), power_domain_of_port(port)) {}

 private:
  bool is_valid(const SyncGenConfig& configuration) const override;
  void write_settings() const override;
};

// The following components are the pins of a port.
class MasterClockPin final : public ConfiguredComponent<ClockSource> {
 public:
  constexpr explicit MasterClockPin(u32 port) : ConfiguredComponent('imk0' + port, 'imck'), port_(port) {}

 private:
  bool is_reference_counted() const override { return true; }
  bool is_valid(const ClockSource& source) const override;
  IoStatus perform_configure() override;
  IoStatus perform_enable(bool on) override;
  IoStatus set_hardware_powered(bool on) override { return ::enable(power_domain_of_port(port_), on); }

  const u32 port_;
};

class SyncClockPins final : public ConfiguredComponent<ClockSource> {
 public:
  constexpr explicit SyncClockPins(u32 port) : ConfiguredComponent('isc0' + port, 'isyn'), port_(port) {}

 private:
  bool is_valid(const ClockSource& source) const override;
  IoStatus perform_configure() override;
  IoStatus perform_enable(bool on) override;
  IoStatus set_hardware_powered(bool on) override { return ::enable(power_domain_of_port(port_), on); }

  const u32 port_;
};

// Selects which transmitters use the data pin: the port's own, those of the audio processor, and an external one.
class DataPin final : public Component {
 public:
  constexpr explicit DataPin(u32 port) : Component('idt0' + port, 'idat'), port_(port) {}

  IoStatus enable_outputs(u32 mask, bool on);
  IoStatus enable_processor_outputs(u32 mask, bool on);
  IoStatus enable_external_output(bool on);
  bool has_outputs() const { return outputs_.bits() || processor_outputs_.bits() || external_; }

 private:
  IoStatus perform_enable(bool on) override;
  IoStatus set_hardware_powered(bool on) override { return ::enable(power_domain_of_port(port_), on); }

  const u32 port_;
  PerBitUserCounts<4> outputs_;
  PerBitUserCounts<12> processor_outputs_;
  UserCount external_;
};

struct Port {
  constexpr explicit Port(u32 number)
      : clock_generator(number),
        frame_generator(number),
        master_clock(number),
        sync_clocks(number),
        data(number) {}

  ClockGen clock_generator;
  SyncGen frame_generator;
  MasterClockPin master_clock;
  SyncClockPins sync_clocks;
  DataPin data;
};
extern Port ports[kPortCount];
}  // namespace mca
