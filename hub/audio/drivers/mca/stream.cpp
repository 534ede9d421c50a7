#include "hub/audio/drivers/mca/stream.h"

#include "hub/audio/drivers/in_order.h"
#include "hub/audio/failure.h"
#include "hub/framework/sleep.h"
#include "kernel/crash.h"

using namespace mca;

namespace {
template <typename Enable>
IoStatus enable_each_pin(u32 pins, bool on, Enable enable) {
  return switch_all_parts_or_none(kPortCount, on, [&](u64 port, bool on) {
    return pins >> port & 1 ? enable(ports[port], on) : IoStatus::ok;
  });
}

// Connects a transmitter to a pin. The pin stays powered while it has transmitters.
IoStatus enable_output(DataPin& pin, u32 unit, bool on) {
  return switch_parts_in_order(2, on, [&](u64 step, bool on) {
    if (!step) return pin.powerEnable(on);
    const auto index = getSerDesIndex(unit);
    IoStatus status;
    if (!index)
      status = pin.enable_external_output(on);
    else if (*index < kUnitsPerPort)
      status = pin.enable_outputs(1 << *index, on);
    else
      status = pin.enable_processor_outputs(1 << (*index - kUnitsPerPort), on);
    return status == IoStatus::ok ? pin.enable(pin.has_outputs()) : status;
  });
}
}  // namespace

SyncGen& MCAStream::frame_generator() const {
  return ports[*getSyncGenIndex(configuration_.frame_generator->generator)].frame_generator;
}

IoStatus MCAStream::enable_stream_stage(UserCount& users, bool (*is_valid)(const Stream&),
                                        std::span<const Step> steps, bool on) {
  const LockGuard guard(audio_drivers_lock);
  return users.modifyRefCountAndCb(on, [&](bool on) {
    if (!is_valid(configuration_)) return IoStatus::bad_argument;
    return switch_all_parts_or_none(steps.size(), on, [&](u64 i, bool on) {
      const auto& [text, enable] = steps[i];
      const IoStatus status = (this->*enable)(on);
      if (status != IoStatus::ok && is_debugged_)
        KSQ_abort("KessaAudioDrivers panicked.. condition failed: (%s(%d)) != 0", text, on);
      return log_driver_failure(FailureKind::call, text, status);
    });
  });
}

IoStatus MCAStream::enableMCLK(bool on) {
  constexpr Step kSteps[] = {{"enable_master_clock", &MCAStream::enable_master_clock},
                             {"enable_master_pins", &MCAStream::enable_master_pins}};
  return enable_stream_stage(master_clock_, validateMCLKConfig, kSteps, on);
}

IoStatus MCAStream::enableClockGen(bool on) {
  constexpr Step kSteps[] = {{"enable_clock_generator", &MCAStream::enable_clock_generator},
                             {"enable_pins_without_frames", &MCAStream::enable_pins_without_frames}};
  return enable_stream_stage(clock_generator_, validate_clock_gen_config, kSteps, on);
}

IoStatus MCAStream::enableSyncClocks(bool on) {
  constexpr Step kSteps[] = {{"enable_sync_pins", &MCAStream::enable_sync_pins},
                             {"enable_frames", &MCAStream::enable_frames}};
  return enable_stream_stage(sync_clocks_, validateSyncClocksConfig, kSteps, on);
}

IoStatus MCAStream::startData(bool on) {
  constexpr Step kSteps[] = {{"await_last_frames", &MCAStream::await_last_frames},
                             {"enable_units", &MCAStream::enable_units},
                             {"enable_outputs", &MCAStream::enable_outputs}};
  return enable_stream_stage(data_, validateDataConfig, kSteps, on);
}

IoStatus MCAStream::enable_master_clock(bool on) {
  if (!has_master_clock(configuration_)) return IoStatus::ok;
  ClockBlockSetting setting;
  if (const IoStatus status = getMCLKConfig(configuration_, setting); status != IoStatus::ok) return status;
  const bool is_second = *getMCLKIndex(configuration_.master_clock->clock);
  return clock_block(is_second ? ClockBlockId::mck1 : ClockBlockId::mck0)
      .configure_and_enable(on, bytes_of(setting));
}

IoStatus MCAStream::enable_master_pins(bool on) {
  const ClockSource source = getI2SMCLKConfig(configuration_);
  return enable_each_pin(getI2SMCLKMask(configuration_), on, [&](Port& port, bool on) {
    return port.master_clock.combinedEnable(on, bytes_of(source));
  });
}

IoStatus MCAStream::enable_clock_generator(bool on) {
  const StreamClock& clock = *configuration_.clock_generator;
  if (clock.generator == kExternalSyncClocksId) return IoStatus::ok;
  ClockGenConfig configuration;
  if (const IoStatus status = getClockGenConfig(configuration_, configuration); status != IoStatus::ok)
    return status;
  ClockGen& generator = ports[*getClockGenIndex(clock.generator)].clock_generator;
  return switch_parts_in_order(2, on, [&](u64 step, bool on) {
    if (step) return generator.combinedEnable(on, bytes_of(configuration));
    return has_master_clock(configuration_) ? enableMCLK(on) : IoStatus::ok;
  });
}

IoStatus MCAStream::enable_pins_without_frames(bool on) {
  const bool has_frames =
      configuration_.frame_generator && configuration_.clock_generator->generator != kExternalSyncClocksId;
  return has_frames ? IoStatus::ok : enable_sync_pins(on);
}

IoStatus MCAStream::enable_sync_pins(bool on) {
  if (configuration_.frame_generator && !is_master(configuration_)) return IoStatus::ok;
  const ClockSource source = getI2SSyncClocksConfig(configuration_);
  return enable_each_pin(getI2SSyncClockMask(configuration_), on, [&](Port& port, bool on) {
    return port.sync_clocks.combinedEnable(on, bytes_of(source));
  });
}

IoStatus MCAStream::enable_frames(bool on) {
  return switch_parts_in_order(3, on, [&](u64 step, bool on) {
    if (step == 0) return is_master(configuration_) ? enableClockGen(on) : IoStatus::ok;
    return step == 1 ? request_frame_generator(on) : frame_generator().enable(on);
  });
}

// Sets up the frame generator or releases it. The stream's serial units and its clock pins both need the generator, so
// its users are counted.
IoStatus MCAStream::request_frame_generator(bool on) {
  const SyncGenConfig configuration = getSyncGenConfig(configuration_);
  SyncGen& generator = frame_generator();
  return frames_.modifyRefCountAndCb(on, [&](bool on) {
    return switch_parts_in_order(2, on, [&](u64 step, bool on) {
      return step ? generator.apply_or_clear_configuration(on, bytes_of(configuration))
                  : generator.powerEnable(on);
    });
  });
}

IoStatus MCAStream::await_last_frames(bool on) {
  constexpr u32 kLastFrames = 200;  // in microseconds
  if (!on && !is_data_generated_externally(configuration_)) HMX_sleep_us(kLastFrames);
  return IoStatus::ok;
}

IoStatus MCAStream::enable_units(bool on) {
  if (is_data_generated_externally(configuration_)) return IoStatus::ok;
  if (on && frame_generator().isEnabled())
    return log_driver_failure(FailureKind::condition,
                              "!(mCollection.SyncGen[SyncGenIndex]->getComponent().isEnabled())",
                              IoStatus::busy);
  return switch_all_parts_or_none(configuration_.units.size(), on,
                                  [&](u64 i, bool on) { return enable_unit(configuration_.units[i], on); });
}

IoStatus MCAStream::enable_unit(const StreamUnit& unit, bool on) {
  const u32 index = *getSerDesIndex(unit.unit);
  const SerDesConfig configuration = getSerDesConfig(configuration_, unit);
  SerDes& serial_unit = serial_units[index].component_for_direction(unit.transmits);
  const auto enable_fifo = [&](bool on) {
    if (index >= kUnitsPerPort) return IoStatus::ok;
    Fifo& fifo = port_fifos[index].component_for_direction(unit.transmits);
    const IoStatus status = on ? IoStatus::ok : fifo.reset();
    return status == IoStatus::ok ? fifo.apply_or_clear_configuration(on, bytes_of(getFIFOConfig(unit)))
                                  : status;
  };
  enum : u64 { kFrameGenerator, kPower, kFifo, kReset, kSerialUnit, kStepCount };
  return switch_parts_in_order(kStepCount, on, [&](u64 step, bool on) {
    switch (step) {
      case kFrameGenerator: return request_frame_generator(on);
      case kPower: return serial_unit.powerEnable(on);
      case kFifo: return enable_fifo(on);
      case kReset: return on ? IoStatus::ok : serial_unit.reset();
      default: return serial_unit.configure_and_enable(on, bytes_of(configuration));
    }
  });
}

IoStatus MCAStream::enable_outputs(bool on) {
  return switch_all_parts_or_none(configuration_.units.size(), on, [&](u64 i, bool on) {
    const StreamUnit& unit = configuration_.units[i];
    return enable_each_pin(getI2SDOUTMask(unit), on,
                           [&](Port& port, bool on) { return enable_output(port.data, unit.unit, on); });
  });
}
