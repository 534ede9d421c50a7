// Tests the three coils of the compass TLD3170TE00, and gives the host access to their settings.
#include "hub/framework/sleep.h"
#include "hub/framework/time.h"
#include "hub/sensors/compass/tld3170.h"

using namespace compass;

namespace {
constexpr u8 kCoilCount = 3, kFirstCoilBit = 5, kNonCoilBits = 0x1F;

constexpr u8 coil_bit(u8 coil) { return static_cast<u8>(1 << (coil - 1)); }
}  // namespace

IoStatus Tld3170::processCommand(u32 code, Bytes data, Writer& out) {
  constexpr u8 kDone = 0xFF, kNotDone = 0;
  const auto answer = [&](IoStatus status) {
    return HMX_reply(out, status == IoStatus::ok ? kDone : kNotDone);
  };
  u32 least = 1;  // minimum size of the command's data, even if its content is ignored
  switch (code) {
    case kTestCoils:
    case kTestCoil:
    case kCoilTestResult: break;
    case kReadCoil:
    case kDriveCoil: least = 2; break;
    default: return Magnetometer::processCommand(code, data, out);
  }
  if (data.size() < least) return HMX_failure(IoStatus::no_space);
  if (code == kTestCoils) return answer(test_coils(1, kCoilCount));
  if (code == kCoilTestResult) return HMX_reply(out, coil_result_);
  Reader reader(data);
  const u8 coil = reader.read<u8>();
  if (coil < 1 || coil > kCoilCount) return HMX_failure(IoStatus::bad_argument);
  if (code == kTestCoil) return answer(test_coils(coil, coil));
  const u32 number = kCoilSettings + coil - 1u;
  if (code == kDriveCoil) {
    const IoStatus status = write(number, reader.read<u8>());
    has_own_coil_settings_ = status == IoStatus::ok;
    return answer(status);
  }
  std::array<u8, 2> reply{kDone};
  const IoStatus status = read(number, reply[1]);
  return status == IoStatus::ok ? HMX_reply(out, reply) : answer(status);
}

IoStatus Tld3170::magnetize(u8 first, u8 last) {
  constexpr u8 kDefaultSetting = 5;
  constexpr u32 kCoilTime = 130;
  constexpr u64 kLimit = 50'000;
  u8 coils = 0, tested = 0;
  for (u8 coil = first; coil <= last && !has_own_coil_settings_; ++coil)
    if (const IoStatus status = write(kCoilSettings + coil - 1u, kDefaultSetting); status != IoStatus::ok)
      return status;
  if (const IoStatus status = read(compass::kCoilControl, coils); status != IoStatus::ok) return status;
  for (u8 coil = first; coil <= last; ++coil) {
    const u8 bit = static_cast<u8>(coil_bit(coil) << kFirstCoilBit);
    if (const IoStatus status = write(compass::kCoilControl, (coils & kNonCoilBits) | bit);
        status != IoStatus::ok)
      return status;
    HMX_sleep_us(kCoilTime);
    tested |= bit;
  }
  for (const u64 end = HMX_get_time() + kLimit;;) {
    if (const IoStatus status = read(compass::kCoilControl, coils); status != IoStatus::ok) return status;
    if (!(coils & tested)) return IoStatus::ok;
    if (HMX_get_time() > end) return IoStatus::timed_out;
  }
}

IoStatus Tld3170::test_coils(u8 first, u8 last) {
  const u8 before = control_.word;
  control_.mode = kOff;
  control_.tests_coils = 1;
  if (control_.word != before)
    if (const IoStatus status = write_control(); status != IoStatus::ok) {
      control_.word = before;
      return HMX_failure(status);
    }
  u8 marker = 0, wanted = 0;
  for (u8 coil = first; coil <= last; ++coil) wanted |= coil_bit(coil);
  IoStatus status = magnetize(first, last);
  if (status == IoStatus::ok) status = read(kFifo, marker);
  if (status == IoStatus::ok) status = read(kCoilSelfTestResult, coil_result_);
  const bool is_sound = marker == kEmptyFifoMarker && coil_result_ & wanted;
  resume_measuring();
  return status == IoStatus::ok && !is_sound ? HMX_failure(IoStatus::error) : status;
}

// Continues the measurement after the test, even if the test has failed.
void Tld3170::resume_measuring() {
  control_.rate = expected_rate_;
  control_.mode = kBatchMode;
  ignore(write_control());  // the chip has to measure again before wake() configures it
  if (const IoStatus status = wake(); status != IoStatus::ok) ignore(HMX_failure(status));
  // If the chip did not answer wake(), it may still be testing, or measuring at another rate.
  control_.tests_coils = 0;
  control_.rate = expected_rate_;
  control_.mode = !is_running() ? kOff : state() == kSingleSamples ? kSingleSampleMode : kBatchMode;
  if (const IoStatus status = write_control(); status != IoStatus::ok) ignore(HMX_failure(status));
  on_mode_changed(rates.report);
}
