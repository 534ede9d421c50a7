#include "hub/sensors/compass/hscdtd602a.h"

#include <algorithm>

#include "hub/buses/board_ports.h"
#include "hub/framework/services/table.h"
#include "hub/sensors/base/component_check.h"
#include "hub/sensors/compass/fixed_point.h"
#include "kernel/crash.h"

using namespace compass;

namespace {
constexpr u8 kFineResolutionRevisions[] = {0x00, 0x08, 0x12, 0x1A, 0x42, 0x4A, 0x4C, 0x72, 0x7A, 0x82, 0x8A};
constexpr float kRoomTemperature = 25;
}  // namespace

constexpr Magnetometer::Model Hscdtd602a::kModel{.name = "HSCDTD602A",
                                                 .vendor = "ALPS",
                                                 .product = "HSCDTD602A",
                                                 .version = "0",
                                                 .identity = 0x40,
                                                 .other_identity = 0xDD,
                                                 .fifo = kFifo,
                                                 .status = 0,
                                                 .temperature_step = 1 << 11,
                                                 .temperature_at_0 = 0,
                                                 .logs_tag = true};

// Reads the factory calibration, which corrects axes that are not orthogonal.
IoStatus Hscdtd602a::read_cross_axis_matrix() {
  constexpr float kStep = 0.0005f;
  std::array<s8, 6> steps{};
  if (const IoStatus status = readRegisters(kCrossAxisMatrix, writable_bytes_of(steps));
      status != IoStatus::ok)
    return status;
  std::array<float, 6> a;
  std::ranges::transform(steps, a.begin(), [](s8 step) { return step * kStep; });
  cross_axis_ = inverse({{{1, a[0], a[1]}, {a[2], 1, a[3]}, {a[4], a[5], 1}}});
  return IoStatus::ok;
}

IoStatus Hscdtd602a::write_settings() {
  const IoStatus status = write(kUnknownSetting14, 7);
  return status == IoStatus::ok ? write(kUnknownSetting15, 4) : status;
}

IoStatus Hscdtd602a::wake() {
  sensitivity_ = 0.15f;
  has_coarse_steps_ = true;
  IoStatus status = read_cross_axis_matrix();
  if (status == IoStatus::ok) status = write_settings();
  if (status == IoStatus::ok) status = write(kFifoControl, fifo_control_value());
  control_.word = kPreservedBits;
  if (status == IoStatus::ok) status = write_control();
  if (status != IoStatus::ok) return status;
  if (std::ranges::find(kFineResolutionRevisions, revision_) != std::end(kFineResolutionRevisions)) {
    sensitivity_ = 0.075f;
    has_coarse_steps_ = false;
  }
  return IoStatus::ok;
}

void Hscdtd602a::systemReady(RunLoop& main) {
  Magnetometer::systemReady(main);
  report_counter("Sample_Saturation", counters_.saturated);
}

// Functions that operate the chip

IoStatus Hscdtd602a::setEnabled(bool on) {
  control_.word &= 0xF0;
  if (!on) {
    const IoStatus status = write_control();
    flush_fifo();
    discard_previous_sample();
    return status;
  }
  // The driver does not notice a power loss while the chip is off, so the settings are always written.
  IoStatus status = write_settings();
  if (status == IoStatus::ok) status = write(kFifoControl, fifo_control_value());
  if (status != IoStatus::ok) return status;
  control_.rate = expected_rate_;
  control_.mode = kBatchMode;
  return write_control();
}

void Hscdtd602a::stop_fifo() { ignore(write(kFifoControl, fifo_control_value() | kFifoResetBit)); }
void Hscdtd602a::flush_fifo() {
  stop_fifo();
  ignore(write(kFifoControl, fifo_control_value()));
}

void Hscdtd602a::on_mode_changed(u32 interval) {
  if (control_.mode == kSingleSampleMode) discard_samples_for(interval * 3 + interval / 2);
}

IoStatus Hscdtd602a::checkOperatingMode(SensorTestMode from, u32 to, Bytes configuration) {
  constexpr u32 kChipTest = 1, kConfigurationSize = 73;
  enum Control : u8 { kNoTest = 0, kTestMode1 = 1, kTestMode3 = 3 };
  if (to == kChipTest) {
    if (configuration.size() != kConfigurationSize) return HMX_failure(IoStatus::bad_argument);
    const bool is_other = Reader(configuration.subspan(sizeof to)).read<u8>();
    return write(kTestControl, is_other ? kTestMode3 : kTestMode1);
  }
  if (to == 0) return from == SensorTestMode{kChipTest} ? write(kTestControl, kNoTest) : IoStatus::ok;
  return Magnetometer::checkOperatingMode(from, to, configuration);
}

// Functions that process samples.

MagneticField Hscdtd602a::correct(MagneticField field, s16 temperature) {
  constexpr float kDegree = 32, kTemperatureOfBuiltIn = 20;
  charger_.apply(field);
  current_.apply(field);
  if (soft_iron_matrix_format() != kTransposed && soft_iron_matrix_format() != kNotTransposed)
    field = cross_axis_ * field;
  if (measured_temperature_ && host_temperature_.mode)
    add(field, host_temperature_.coefficients, kRoomTemperature - *measured_temperature_);
  const float degrees = temperature / kDegree;
  if (chip_temperature_.mode == kByCoefficients) add(field, chip_temperature_.coefficients, -degrees);
  if (chip_temperature_.mode == kBuiltIn) {
    field[0] += 0.0003f * field[0] * (degrees - kTemperatureOfBuiltIn);
    field[2] += 0.0009f * field[2] * (degrees - kTemperatureOfBuiltIn);
  }
  if (state() == kSingleSamples && host_offset_.is_on) add(field, host_offset_.offset, -1);
  return field;
}

// Stops the image after ten bad frames in a row; the memory dump contains the chip's registers.
void Hscdtd602a::on_bad_frame() {
  constexpr u32 kMax = 10;
  Magnetometer::on_bad_frame();
  if (++bad_in_a_row_ < kMax) return;
  if (component_check) component_check->snapshot_registers();
  KSQ_abort("vuma: bad data");
}

RegisterList Hscdtd602a::getRegisterList() {
  static constexpr u16 kDumpedRegisters[] = {0x00, 0x01, 0x02, 0x11, 0x14, 0x15, 0x16,
                                             0x17, 0x1D, 0x25, 0x26, 0x28, 0x2C, 0x2D};
  return {kDumpedRegisters, sizeof(u8)};
}

// Functions that read and write properties of this chip.

IoStatus Hscdtd602a::getProperty(u32 key, Writer& out, Client client) {
  if (key != kOffsetFromHost) return Magnetometer::getProperty(key, out, client);
  return write_values(out, host_offset_.is_on, to_fixed_point(host_offset_.offset, kQ16Scale));
}

IoStatus Hscdtd602a::setProperty(u32 key, Bytes data, Client client) {
  if (is_suspended() || (key != kOffsetFromHost && key != kTemperatureFromHost))
    return Magnetometer::setProperty(key, data, client);
  Reader reader(data);
  if (key == kTemperatureFromHost) {
    const s64 degrees = reader.read<s64>();
    if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
    measured_temperature_ = static_cast<float>(degrees) / kQ16Scale;
    return IoStatus::ok;
  }
  const u32 is_on = reader.read<u32>();
  const MagneticField offset = read_fixed_point(reader, kQ16Scale);
  if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
  host_offset_ = {is_on, offset};
  return IoStatus::ok;
}

namespace {
constinit Hscdtd602a hscdtd602a(hscdtd602a_port);
}
SERVICE(hscdtd602a_compass, hscdtd602a);
