#include "hub/audio/drivers/mca/port.h"

#include "common/fields.h"

namespace mca {
namespace {
union ClockSelection {
  u32 word = 0;
  Field32<0, 2> source;
  Field32<8, 12> divisor;
};
union FrameSelection {
  u32 word = 0;
  Field32<0, 3> source;
  Bit32<9> first_flag;  // both flags are the inverse of SyncGenConfig::flags
  Bit32<10> second_flag;
};

enum PinRegister : u32 {
  kPinsEnabled = 0x600,
  kPinClocks = 0x604,
  kOutputs = 0x608,
  kProcessorOutputs = 0x60C
};
constexpr u32 kMasterClockPin = 1 << 0, kBitClockPin = 1 << 1, kFrameClockPin = 1 << 2, kDataPin = 1 << 3;
constexpr u32 kExternalOutputBit = 1 << 15;

IoStatus enable_pin(u32 port, u32 pin, bool on) {
  registers_of_port(port).changeRegBits(kPinsEnabled, pin, on ? pin : 0);
  return IoStatus::ok;
}
}  // namespace

constinit Port ports[kPortCount]{Port(0), Port(1)};

bool ClockGen::is_valid(const ClockGenConfig& config) const {
  const bool is_known =
      config.source.kind != ClockSource::internal && config.source.kind != ClockSource::port;
  return config.divisor < 32 && (is_known || config.source.number < kPortCount) &&
         (config.source.kind != ClockSource::internal || config.source.number == port_);
}
void ClockGen::write_settings() const {
  const auto [kind, number] = settings_.source;
  ClockSelection value;
  value.source = kind == ClockSource::internal ? 0 : number + 1;
  value.divisor = settings_.divisor;
  registers_.writeReg(kSettings, value.word);
}

bool SyncGen::is_valid(const SyncGenConfig& config) const {
  const bool is_numbered =
      config.source.kind == ClockSource::internal || config.source.kind == ClockSource::port;
  return config.phases[0] && config.phases[1] && (!is_numbered || config.source.number < kPortCount);
}
void SyncGen::write_settings() const {
  const auto [kind, number] = settings_.source;
  FrameSelection value;
  value.source = kind == ClockSource::none ? 0 : number + (kind == ClockSource::internal ? 1 : 7);
  value.first_flag = !settings_.flags[0];
  value.second_flag = !settings_.flags[1];
  registers_.writeBuf(kSettings, std::array{value.word, settings_.phases[0] - 1, settings_.phases[1] - 1});
}

bool MasterClockPin::is_valid(const ClockSource& config) const {
  return config.kind == ClockSource::external ||
         (config.kind == ClockSource::internal && config.number < kPortCount);
}
IoStatus MasterClockPin::perform_configure() {
  constexpr u32 kSource = 7;
  const u32 source = settings_.kind == ClockSource::external ? kSource : settings_.number;
  registers_of_port(port_).changeRegBits(kPinClocks, kSource, source);
  return IoStatus::ok;
}
IoStatus MasterClockPin::perform_enable(bool on) { return enable_pin(port_, kMasterClockPin, on); }

bool SyncClockPins::is_valid(const ClockSource& config) const {
  const bool is_numbered = config.kind == ClockSource::internal || config.kind == ClockSource::port;
  return config.kind == ClockSource::none || config.kind == ClockSource::external ||
         (is_numbered && config.number < kPortCount);
}
IoStatus SyncClockPins::perform_configure() {
  constexpr u32 kExternal = 15;
  const auto [kind, number] = settings_;
  const u32 internal = number + (kind == ClockSource::internal ? 1 : 7);
  const u32 source = kind == ClockSource::none ? 0 : kind == ClockSource::external ? kExternal : internal;
  registers_of_port(port_).changeRegBits(kPinClocks, 0xF00, source << 8);
  return IoStatus::ok;
}
IoStatus SyncClockPins::perform_enable(bool on) {
  const IoStatus status = enable_pin(port_, kFrameClockPin, on);
  return status == IoStatus::ok ? enable_pin(port_, kBitClockPin, on) : status;
}

IoStatus DataPin::perform_enable(bool on) { return enable_pin(port_, kDataPin, on); }

IoStatus DataPin::enable_outputs(u32 mask, bool on) {
  const LockGuard guard(audio_drivers_lock);
  return outputs_.modifyRefCount(mask, on, [this](u32 bits) {
    registers_of_port(port_).changeRegBits(kOutputs, outputs_.kAllBits, bits);
    return IoStatus::ok;
  });
}
IoStatus DataPin::enable_processor_outputs(u32 mask, bool on) {
  const LockGuard guard(audio_drivers_lock);
  if (mask & ~processor_outputs_.kAllBits)
    return log_driver_failure(FailureKind::condition, "!((~(getMaxKROVMask()) & inMask) > 0)",
                              IoStatus::bad_argument);
  return processor_outputs_.modifyRefCount(mask, on, [this](u32 bits) {
    registers_of_port(port_).writeReg(kProcessorOutputs, bits);
    return IoStatus::ok;
  });
}
IoStatus DataPin::enable_external_output(bool on) {
  const LockGuard guard(audio_drivers_lock);
  return external_.modifyRefCountAndCb(on, [this](bool on) {
    registers_of_port(port_).changeRegBits(kOutputs, kExternalOutputBit, on ? kExternalOutputBit : 0);
    return IoStatus::ok;
  });
}
}  // namespace mca
