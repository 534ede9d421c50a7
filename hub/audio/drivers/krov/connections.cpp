#include "hub/audio/drivers/krov/connections.h"

#include <utility>

#include "hub/audio/drivers/krov/power.h"
#include "hub/audio/drivers/krov/registers.h"
#include "hub/audio/failure.h"
#include "hub/framework/log.h"

namespace krov {
namespace {
constexpr u32 kFrameGeneratorCount = 20;

// The hardware numbers all frame sources in groups. These are the numbers of the first source of each group, indexed by
// FrameSource::mode. Serial units have two groups, microphone interfaces (PDM) have four.
constexpr u8 kSerialSourceNumbers[] = {18, 0}, kPdmSourceNumbers[] = {30, 12, 32, 34};
constexpr u32 kPulseGeneratorCount = 3;

using EnableBitUserCounts = PerBitUserCounts<28>;
constinit EnableBitUserCounts serial_bits, pdm_bits;
}  // namespace

struct FifoConnection::Group {
  struct Kind {
    u32 type;
    std::span<const u8> sources;
    u32 enables;  // address of the enable register
    EnableBitUserCounts& enabled;
    u8 per_enable;  // number of connections that share an enable bit
    const char* refusal;
  };

  const Kind& kind;
  u32 first_name, tenth_name;
  u8 first_enable, first_event;
  u32 events, interrupts;  // register addresses
  u32 queues = 0;          // address of the registers through which primeFIFO() writes; 0: it does nothing
};

constexpr FifoConnection::FifoConnection(const Group& group, u32 number)
    : ConfiguredComponent(make_block_id(group.first_name, group.tenth_name, number), group.kind.type),
      FifoEvents({.status = group.events + 4 * number,
                  .interrupts = group.interrupts + 4 * number,
                  .underflow_bit = static_cast<u8>(group.first_event + 1),
                  .overflow_bit = group.first_event}),
      group_(group),
      number_(number) {}

namespace {
constexpr FifoConnection::Group::Kind kPdmKind{'lpdm', kPdmSourceNumbers, 0x380, pdm_bits,
                                               2,      "InvalidArgument"},
    kSerialKind{'lmca', kSerialSourceNumbers, 0x37C, serial_bits, 1, "Invalid Argument"};
constexpr FifoConnection::Group kPdmSenders{kPdmKind, 'tpc0', 0, 16, 0, 0x320, 0x340};
constexpr FifoConnection::Group kPdmReceivers{kPdmKind, 'rpc0', 0, 0, 0, 0x308, 0x328};
constexpr FifoConnection::Group kSerialSenders{kSerialKind, 'tmc0', 'tm10', 16, 0, 0x2A4, 0x2D4, 0x1060};
constexpr FifoConnection::Group kSerialReceivers{kSerialKind, 'rmc0', 'rm10', 0, 2, 0x2A4, 0x2D4};

template <u32... number>
constexpr std::array<FifoConnection, sizeof...(number)> make_connections(
    const FifoConnection::Group& group, std::integer_sequence<u32, number...>) {
  return {FifoConnection(group, number)...};
}
template <u32 count>
using IndexSequence = std::make_integer_sequence<u32, count>;
}  // namespace

constinit std::array<FifoConnection, 2> pdm_senders = make_connections(kPdmSenders, IndexSequence<2>());
constinit std::array<FifoConnection, 6> pdm_receivers = make_connections(kPdmReceivers, IndexSequence<6>());
constinit std::array<FifoConnection, 12> serial_senders =
    make_connections(kSerialSenders, IndexSequence<12>());
constinit std::array<FifoConnection, 12> serial_receivers =
    make_connections(kSerialReceivers, IndexSequence<12>());

bool FifoConnection::uses_pulse_generator() const { return settings_.mode == kPulseGeneratorCount; }

bool FifoConnection::is_valid(const FrameSource& configuration) const {
  const bool is_known =
      configuration.frame_generator < kFrameGeneratorCount && configuration.mode < group_.kind.sources.size();
  if (!is_known) HMX_log(kLogAudioError, "%s", group_.kind.refusal);
  return is_known &&
         (configuration.mode != kPulseGeneratorCount || getComponent(configuration.pulse_generator, 'lfmx'));
}

IoStatus FifoConnection::set_hardware_powered(bool on) { return enable_power(ClockBlockId::krov, on); }

IoStatus FifoConnection::perform_configure() {
  constexpr u32 kFrameSources = 0x120;
  if (!isPowered())
    return log_driver_failure(FailureKind::condition, "!(isPowered() == false)", IoStatus::not_running);
  const bool is_own = type() == 'lmca' || settings_.number == FrameSource::kSourceOfThisConnection;
  kWrapperRegisters.writeReg(kFrameSources + 4 * settings_.frame_generator,
                             group_.kind.sources[settings_.mode] + (is_own ? number_ : settings_.number));
  return uses_pulse_generator() ? start_pulse_generator() : IoStatus::ok;
}

namespace {
struct [[gnu::packed]] PulseGeneratorConfiguration {
  u8 setting;
  u16 width;
};
enum PulseGeneratorRegister : u32 { kPulseLevels = 0x004, kPulseWidths = 0xF4 };
}  // namespace

IoStatus FifoConnection::start_pulse_generator() {
  constexpr u32 kWidth = 63, kHasPulses = 1 << 6, kUsesLevels = 1 << 24;
  const PulseGeneratorConfiguration pulses{static_cast<u8>(settings_.pulse_setting), settings_.pulse_width};
  Component* const generator = getComponent(settings_.pulse_generator, 'lfmx');
  if (!generator) return log_driver_failure(FailureKind::pointer, "frameGenMux", IoStatus::no_mapping);
  if (const IoStatus status = generator->configure_and_enable(true, bytes_of(pulses)); status != IoStatus::ok)
    return status;
  const u32 level = 1u << (12 + number_);
  kControlRegisters.writeReg(kPulseWidths + 4 * number_,
                             ((settings_.pulse_width - 1u) & kWidth) | kHasPulses);
  kWrapperRegisters.changeRegBits(kPulseLevels, level | kUsesLevels,
                                  (settings_.starts_high ? level : 0) | kUsesLevels);
  return IoStatus::ok;
}

void FifoConnection::stop_pulse_generator() {
  if (uses_pulse_generator()) {
    if (Component* const generator = getComponent(settings_.pulse_generator, 'lfmx'))
      ignore(generator->configure_and_enable(false, {}));
  }
  kControlRegisters.writeReg(kPulseWidths + 4 * number_, 0);
}

void FifoConnection::set_enable_bit(bool on) {
  const u32 bit = 1u << (group_.first_enable + number_ / group_.kind.per_enable);
  ignore(group_.kind.enabled.modifyRefCount(bit, on, [&](u32 bits) {
    kWrapperRegisters.changeRegBits(group_.kind.enables, bit, bits & bit);
    return IoStatus::ok;
  }));
}

IoStatus FifoConnection::perform_enable(bool on) {
  if (!isConfigured()) return IoStatus::unsupported;
  if (const IoStatus status = enable_events(on); status != IoStatus::ok) return status;
  set_enable_bit(on);
  if (!on && type() == 'lpdm') stop_pulse_generator();
  discard_old_events(on);
  return IoStatus::ok;
}

IoStatus FifoConnection::primeFIFO() {
  const LockGuard guard(audio_drivers_lock);
  if (!isPowered())
    return log_driver_failure(FailureKind::condition, "!(isPowered() == false)", IoStatus::not_running);
  if (!isConfigured())
    return log_driver_failure(FailureKind::condition, "!(isConfigured() == false)", IoStatus::not_running);
  if (group_.queues)
    for (int times = 0; times < 2; ++times) kControlRegisters.writeReg(group_.queues + 8 * number_, 0);
  return IoStatus::ok;
}
}  // namespace krov
