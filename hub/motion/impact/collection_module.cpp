// Runs the collection of impact data as a motion module, entirely on the main run loop. It handles the entries of all
// streams together once a second, because its memory is in the system's DRAM, which has to be powered and mapped each
// time.
#include "hub/framework/dram/scratch.h"
#include "hub/framework/endpoints/table.h"
#include "hub/motion/core/dram_group.h"
#include "hub/motion/core/modules.h"
#include "hub/motion/impact/collection.h"

namespace {
DRAM_SCRATCH constinit ImpactRingBuffers rings;

class QVRHMXTesselCollector final : public QVRMotionModule, public ImpactListener {
 public:
  void onSystemReady(RunLoop&, QVRHMXService& service) override {
    using Self = QVRHMXTesselCollector;
    service_ = &service;
    high_rate_acceleration_.attach<&Self::on_high_rate_acceleration>(this);
    acceleration_.attach<&Self::on_acceleration>(this);
    field_.attach<&Self::on_magnetic_field>(this);
    pressure_.attach<&Self::on_pressure>(this);
    motion_.attach<&Self::on_motion>(this);
    axes_.attach<&Self::on_axis_record>(this);
    dispatcher_.init<&Self::on_new_entries>(this);
    trigger_.attach<&Self::on_trigger>(this, HMX_main_runloop);
  }

  void onCommand(const MotionCommand& command) override {
    if (const auto* wanted = command.as<ImpactCommand>())
      HMX_main_runloop.run([this, wanted = *wanted] { collection_.command(wanted, HMX_get_time()); });
  }

  void send(const TesselRecord& record, u64 time, bool wakes_host) override {
    if (wakes_host && !service_->is_host_awake()) service_->wake(WakeReason::impact);
    service_->publish(record, is_dram_powered_ ? kKeepForHost | kWriteNow : kKeepForHost, time);
  }

  void enable_sample_streams(bool on) override {
    if (on)
      dispatcher_.run();
    else
      dispatcher_.stop();
    const auto change = [on](auto&... streams) {
      if (on) (streams.skipToNewest(), ...);
      (streams.setEnabled(on), ...);
    };
    change(axes_, field_, high_rate_acceleration_, motion_, acceleration_, pressure_);
    trigger_.setEnabled(on);
  }

 private:
  void on_trigger(const TesselTriggerResult& result) { collection_.trigger(result, HMX_get_time()); }

  void on_new_entries() {
    const DRAMScratch mapped;
    // The entries of a second do not fit into the memory that stores the reports for a sleeping host. They are
    // therefore written to the host's memory immediately, after the reports that are already stored.
    if (!service_->is_host_awake()) send_all_stored_reports();
    is_dram_powered_ = true;
    now_ = HMX_get_time();
    collection_.begin_update();
    for (QVREvent* const stream : std::initializer_list<QVREvent*>{&axes_, &field_, &high_rate_acceleration_,
                                                                   &motion_, &acceleration_, &pressure_})
      stream->handle();
    collection_.end_update();
    is_dram_powered_ = false;
  }
  void on_high_rate_acceleration(const AccelerometerSample& entry) {
    collection_.add_high_rate_acceleration(entry, now_);
  }
  void on_acceleration(const AccelerometerSample& entry) { collection_.add_acceleration(entry, now_); }
  void on_magnetic_field(const CompassSample& entry) { collection_.add_magnetic_field(entry, now_); }
  void on_pressure(const PressureSample& entry) { collection_.add_pressure(entry, now_); }
  void on_motion(const DeviceMotionSample& entry) { collection_.add_motion(entry, now_); }
  void on_axis_record(const TesselAxisRecord& record) { collection_.add_axis(record, now_); }

  QVRHMXService* service_ = nullptr;
  ImpactCollection collection_{rings, *this};
  QVREventDramGroupDispatcher dispatcher_;
  u64 now_ = 0;
  bool is_dram_powered_ = false;
  ChannelReader<AccelerometerSample> high_rate_acceleration_{channels::high_rate_accelerometer};
  ChannelReader<AccelerometerSample> acceleration_{channels::accelerometer};
  ChannelReader<CompassSample> field_{channels::compass};
  ChannelReader<PressureSample> pressure_{channels::pressure};
  ChannelReader<DeviceMotionSample> motion_{channels::device_motion};
  ChannelReader<TesselAxisRecord> axes_{channels::impact_axes};
  Subscription<TesselTriggerResult> trigger_{topics::impact};
};

constinit QVRHMXTesselCollector impact_collection;
}  // namespace

MOTION_MODULE(impact_collection, impact_collection);
