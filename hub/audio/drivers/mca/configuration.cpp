#include "hub/audio/drivers/mca/configuration.h"

#include <algorithm>

#include "hub/audio/failure.h"
#include "hub/framework/log.h"

namespace mca {
namespace {
constexpr u32 kAllPinBits = (1 << kPortCount) - 1;

std::optional<u32> index_of(u32 id, u32 first, u32 count) {
  return id - first < count ? std::optional(id - first) : std::nullopt;
}

// Returns the index of a unit. Units are named in pairs with the same number, for example 'mc0a' and 'mc0b'.
std::optional<u32> index_of_paired_unit(u32 id, u32 first, u32 count) {
  const u32 distance = id - first, letter = distance & 0xFF, index = 2 * (distance >> 8) + letter;
  return letter < 2 && index < count ? std::optional(index) : std::nullopt;
}

bool check(bool holds, const char* otherwise) {
  if (!holds) HMX_log(kLogAudioError, "%s", otherwise);
  return holds;
}

bool validate(const StreamUnit& unit) {
  constexpr u8 kBits[] = {8, 16, 24, 32};
  constexpr u32 kAllSources = 0xF;
  return getSerDesIndex(unit.unit) &&
         check(unit.pins <= kAllPinBits,
               "MCAStreamConfiguratorZ7740::validateDataConfig() pin mask too large") &&
         check(
             std::ranges::find(kBits, unit.bits) != std::end(kBits),
             "MCAStreamConfiguratorZ7740::validateDataConfig() number of bits per channel not compatible") &&
         check(unit.sources <= (unit.transmits ? 0 : kAllSources),
               "MCAStreamConfiguratorZ7740::validateDataConfig() SerDes mask incorrect");
}
}  // namespace

std::optional<u32> getMCLKIndex(u32 id) { return index_of(id, 'mck0', 2); }
std::optional<u32> getClockGenIndex(u32 id) { return index_of(id, 'ckg0', kPortCount); }
std::optional<u32> getSyncGenIndex(u32 id) { return index_of(id, 'syn0', kPortCount); }
std::optional<u32> get_port_index(u32 id) { return index_of(id, 'i2s0', kPortCount); }
std::optional<u32> getSerDesIndex(u32 id) {
  if (const auto index = index_of_paired_unit(id, 'mc0a', kUnitsPerPort)) return index;
  const auto index = index_of_paired_unit(id, 'lc0a', kSerialUnitCount - kUnitsPerPort);
  return index ? std::optional(kUnitsPerPort + *index) : std::nullopt;
}

bool has_master_clock(const Stream& stream) {
  return stream.master_clock && stream.master_clock->clock != kExternalMasterClockId;
}
bool is_master(const Stream& stream) {
  const u32 source = stream.frame_generator ? stream.frame_generator->source : 0;
  return getClockGenIndex(source) && (!stream.clock_generator || stream.clock_generator->generator == source);
}
bool is_data_generated_externally(const Stream& stream) {
  return stream.units.size() == 1 && stream.units[0].unit == kExternalDataId;
}

bool validateMCLKConfig(const Stream& stream) {
  const StreamMasterClock* clock = stream.master_clock;
  return clock &&
         check(!has_master_clock(stream) || getMCLKIndex(clock->clock),
               "MCAStreamConfiguratorZ7740::validateMCLKConfig() MCLK ID incorrect") &&
         check(clock->pins <= kAllPinBits,
               "MCAStreamConfiguratorZ7740::validateMCLKConfig() Output pin mask too large");
}

bool validate_clock_gen_config(const Stream& stream) {
  const StreamClock* clock = stream.clock_generator;
  if (!clock) return false;
  if (clock->generator == kExternalSyncClocksId) return clock->pins <= kAllPinBits;
  if (!check(getClockGenIndex(clock->generator).has_value(),
             "MCAStreamConfiguratorZ7740::_validateClockGenConfig() incorrect ClockGen ID") ||
      !check(clock->divisor && clock->pins <= kAllPinBits,
             "MCAStreamConfiguratorZ7740::_validateClockGenConfig() incorrect ClockGen config"))
    return false;
  if (has_master_clock(stream))
    return check(validateMCLKConfig(stream),
                 "MCAStreamConfiguratorZ7740::_validateClockGenConfig() cannot have FNX MCLK as source");
  return check(get_port_index(clock->source).has_value(),
               "MCAStreamConfiguratorZ7740::_validateClockGenConfig() incorrect ClockGen source ID "
               "clockGenConfig not present");
}

bool validateSyncClocksConfig(const Stream& stream) {
  const StreamFrameFormat* frames = stream.frame_generator;
  if (!frames ||
      !check(getSyncGenIndex(frames->generator).has_value(),
             "MCAStreamConfiguratorZ7740::validateSyncClocksConfig() incorrect SyncGen ID") ||
      !check(frames->phases[0] && frames->phases[1],
             "MCAStreamConfiguratorZ7740::validateSyncClocksConfig() incorrect SyncGen phase"))
    return false;
  if (is_master(stream))
    return check(
        validate_clock_gen_config(stream),
        "MCAStreamConfiguratorZ7740::validateSyncClocksConfig() SyncGen source and ClockGen ID must match");
  return check(get_port_index(frames->source).has_value(),
               "MCAStreamConfiguratorZ7740::validateSyncClocksConfig() incorrect SyncGen source");
}

bool validateDataConfig(const Stream& stream) {
  if (is_data_generated_externally(stream))
    return check(stream.units[0].transmits && stream.units[0].pins <= kAllPinBits,
                 "MCAStreamConfiguratorZ7740::validateDataConfig() FNX pin mask too large");
  return check(validateSyncClocksConfig(stream),
               "MCAStreamConfiguratorZ7740::validateDataConfig() SyncGen config wrong") &&
         std::ranges::all_of(stream.units, validate);
}

IoStatus getMCLKConfig(const Stream& stream, ClockBlockSetting& setting) {
  constexpr ClockBlockId kOscillators[] = {ClockBlockId::xi0, ClockBlockId::pllf, ClockBlockId::plla};
  if (!stream.master_clock) return IoStatus::bad_argument;
  if (!has_master_clock(stream)) return IoStatus::unsupported;
  const auto source = std::ranges::find(kOscillators, stream.master_clock->source, [](ClockBlockId config) {
    return clock_block_descriptor(config).id;
  });
  if (source == std::end(kOscillators)) return IoStatus::not_found;
  setting = {*source, stream.master_clock->frequency};
  return IoStatus::ok;
}

ClockSource getI2SMCLKConfig(const Stream& stream) {
  if (!has_master_clock(stream)) return {ClockSource::external};
  return {ClockSource::internal, *getMCLKIndex(stream.master_clock->clock)};
}
u32 getI2SMCLKMask(const Stream& stream) { return stream.master_clock->pins; }

IoStatus getClockGenConfig(const Stream& stream, ClockGenConfig& configuration) {
  const StreamClock& clock = *stream.clock_generator;
  if (clock.generator == kExternalSyncClocksId || (stream.frame_generator && !is_master(stream)))
    return log_driver_failure(FailureKind::condition,
                              "!((isFNXSyncClocks(inConfig)) || (!isSyncClocksMaster(inConfig)))",
                              IoStatus::bad_argument);
  configuration = {clock.divisor, has_master_clock(stream)
                                      ? getI2SMCLKConfig(stream)
                                      : ClockSource{ClockSource::port, *get_port_index(clock.source)}};
  return IoStatus::ok;
}

ClockSource getI2SSyncClocksConfig(const Stream& stream) {
  if (!stream.frame_generator) return {ClockSource::external};
  return {ClockSource::internal, *getSyncGenIndex(stream.frame_generator->generator)};
}
u32 getI2SSyncClockMask(const Stream& stream) {
  return stream.clock_generator ? stream.clock_generator->pins : 0;
}

SyncGenConfig getSyncGenConfig(const Stream& stream) {
  const StreamFrameFormat& frames = *stream.frame_generator;
  return {.flags = {frames.flags[0], frames.flags[1]},
          .phases = {frames.phases[0], frames.phases[1]},
          .source = is_master(stream) ? getI2SSyncClocksConfig(stream)
                                      : ClockSource{ClockSource::port, *get_port_index(frames.source)}};
}

// Returns the settings of a serial unit. If the clock comes from outside, this function adds a clock cycle to the delay
// of some transmitters, depending on `endian`.
SerDesConfig getSerDesConfig(const Stream& stream, const StreamUnit& unit) {
  const bool is_late =
      unit.transmits && !is_master(stream) && unit.endian == stream.frame_generator->flags[0];
  return {.bits = unit.bits,
          .endian = unit.endian,
          .edge = unit.edge,
          .delay = unit.delay + is_late,
          .pins = unit.transmits ? 0 : unit.pins,
          .sources = unit.transmits ? 0 : unit.sources,
          .channels = unit.channels,
          .frames = getI2SSyncClocksConfig(stream)};
}
FifoConfiguration getFIFOConfig(const StreamUnit& unit) {
  return {.sample_bytes = 4, .shift = static_cast<u8>(32 - unit.bits), .threshold = 16, .flag = false};
}
u32 getI2SDOUTMask(const StreamUnit& unit) { return unit.transmits ? unit.pins : 0; }
}  // namespace mca
