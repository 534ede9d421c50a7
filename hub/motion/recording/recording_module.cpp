// Sends recorded sensor samples to the host, at the rates that the host has requested.
#include "hub/motion/attitude/gyro_bias_record.h"
#include "hub/motion/core/modules.h"
#include "hub/motion/recording/commands.h"
#include "hub/motion/recording/formats.h"

namespace {
class SampleDecimator {
 public:
  explicit constexpr SampleDecimator(u32 rate) : rate_(rate) {}

  void set_rate(u32 wanted) {
    every_ = wanted && wanted <= rate_ ? rate_ / wanted : 1;
    since_ = 0;
  }
  bool is_next_sample_due() { return ++since_ % every_ == 0; }

 private:
  const u32 rate_;
  u32 every_ = 1, since_ = 0;
};

class RecordingModule final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop& motion, QVRHMXService& service) override {
    using Self = RecordingModule;
    service_ = &service;
    accelerometer_.attach<&Self::on_acceleration>(this, motion);
    gyroscope_.attach<&Self::on_rotation>(this, motion);
    gyro_bias_.attach();
    pressure_.attach<&Self::on_pressure>(this, motion);
  }

  void onCommand(const MotionCommand& command) override {
    const auto* wanted = command.as<RecordSensors>();
    if (!wanted) return;
    QVR_LOG("Accel Buffer sampling,%d", wanted->accelerometer);
    QVR_LOG("Gyro Buffer sampling,%d", wanted->gyroscope);
    QVR_LOG("Pressure Buffer sampling,%d", wanted->pressure);
    const auto set = [](u32 rate, auto& reader, SampleDecimator* thinned) {
      if (rate == RecordSensors::kUnchanged) return false;
      if (rate) reader.skipToNewest();
      reader.setEnabled(rate);
      if (thinned) thinned->set_rate(rate);
      return true;
    };
    set(wanted->accelerometer, accelerometer_, &accelerations_);
    if (set(wanted->gyroscope, gyroscope_, &turns_)) gyro_bias_.setEnabled(wanted->gyroscope);
    set(wanted->pressure, pressure_, nullptr);
  }

 private:
  void on_acceleration(const AccelerometerSample& entry) {
    if (accelerations_.is_next_sample_due())
      record(acceleration_code_, entry.time, to_recorded_acceleration(entry.acceleration));
  }
  void on_rotation(const GyroscopeSample& entry) {
    constexpr float kScale = 16;
    if (!turns_.is_next_sample_due()) return;
    const GyroBiasRecord bias = gyro_bias_.latest();
    if (bias.is_ready)
      record(turn_code_, entry.time, to_recorded_values(entry.rate - kDegreesPerRadian * bias.bias, kScale));
  }
  void on_pressure(const PressureSample& entry) {
    record(pressure_code_, entry.time, to_recorded_pressure(entry));
  }

  void record(QVRDeltaEncoder& encoder, u64 time, const QVRDeltaEncoder::Values& values) {
    if (!encoder.add(time, values)) return;
    if (!service_->is_host_awake()) service_->wake(WakeReason::recording);
    encoder.close(time, [this](const RecordingReport& piece) { service_->publish(piece); });
  }

  QVRHMXService* service_ = nullptr;
  SampleDecimator accelerations_{100}, turns_{200};
  QVRDeltaEncoder acceleration_code_{kAccelerationFormat}, turn_code_{kRotationFormat},
      pressure_code_{kPressureFormat};
  ChannelReader<AccelerometerSample> accelerometer_{channels::accelerometer};
  ChannelReader<GyroscopeSample> gyroscope_{channels::raw_gyroscope};
  Subscription<GyroBiasRecord> gyro_bias_{topics::gyro_bias};
  ChannelReader<PressureSample> pressure_{channels::pressure};
};

constinit RecordingModule sensor_recording;
}  // namespace

MOTION_MODULE(sensor_recording, sensor_recording);
