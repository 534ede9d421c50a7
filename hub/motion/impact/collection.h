// Stores the last seconds of six streams of samples. After an impact, sends them to the host together with the minute
// that follows.
#pragma once
#include "hub/motion/core/samples.h"
#include "hub/motion/impact/protocol.h"
#include "hub/motion/maths/ring_buffer.h"

// The rings in which the streams are stored. They are in the system's DRAM, which is only powered between
// begin_update() and end_update().
struct ImpactRingBuffers {
  QVRRingBuffer<TesselVectorSample, 1600> high_rate_acceleration;
  QVRRingBuffer<TesselVectorSample, 2500> acceleration, field;
  QVRRingBuffer<PressureSample, 2400> pressure;
  QVRRingBuffer<CollectedMotion, 5000> motion;
  QVRRingBuffer<TesselAxisRecord, 500> axis;
};

class ImpactListener {
 public:
  virtual void send(const TesselRecord& record, u64 time, bool wakes_host) = 0;
  // Streams that are switched on must only deliver new entries.
  virtual void enable_sample_streams(bool on) = 0;

 protected:
  ~ImpactListener() = default;
};

class ImpactCollection {
 public:
  constexpr ImpactCollection(ImpactRingBuffers& rings, ImpactListener& listener)
      : rings_(rings), listener_(listener) {}

  void command(const ImpactCommand& command, u64 now);
  void trigger(const TesselTriggerResult& result, u64 now);

  // These functions add new entries. They must be called between begin_update() and end_update(), while the rings'
  // memory is powered.
  void begin_update();
  void add_high_rate_acceleration(const AccelerometerSample& entry, u64 now);
  void add_acceleration(const AccelerometerSample& entry, u64 now);
  void add_magnetic_field(const CompassSample& entry, u64 now);
  void add_pressure(const PressureSample& entry, u64 now);
  void add_motion(const DeviceMotionSample& entry, u64 now);
  void add_axis(const TesselAxisRecord& record, u64 now);
  void end_update();

  enum State : u32 { kIdle, kEnabled, kArmed, kTriggered, kTimedOut };
  State state() const { return state_; }

 private:
  using Counts = ImpactCounts;
  struct Stream {
    TesselRecord::Stream name;
    u32 batch;  // number of entries in each record for the host
    s32 Counts::*count;
    u32 since_record = 0;  // entries since the last record; only counted while records are sent
    u32 held = 0;          // number of entries in the ring at the last end_update()
  };

  void reset(u64 now);
  void enable(u64 now);
  void configure(const Counts& wanted);
  void arm(u64 now);
  void changeState(State state, u64 now);
  void send_event(TesselRecord::Stream stream, u64 now, bool wakes_host);
  void stop();

  template <typename Ring, typename Entry>
  void add_entry(Stream& stream, Ring& ring, const Entry& entry, u64 now);
  template <typename Ring>
  void send_batch(const Stream& stream, Ring& ring, u64 now);
  void update_timeout(s32 entries, u64 now);
  void end_if_complete(u64 now);
  void measure_pressure_rate(u64 time);

  ImpactRingBuffers& rings_;
  ImpactListener& listener_;
  State state_ = kIdle;
  Counts config_{.timeout = 96000}, remaining_ = config_;
  bool is_sending_ = false, restarts_ = false;

  Stream fast_{TesselRecord::kFastAcceleration, 10, &Counts::high_rate_acceleration};
  Stream acceleration_{TesselRecord::kAcceleration, 10, &Counts::acceleration};
  Stream field_{TesselRecord::kMagneticField, 10, &Counts::field};
  Stream motion_{TesselRecord::kDeviceMotion, 5, &Counts::device_motion};
  Stream pressure_{TesselRecord::kPressure, 12, &Counts::pressure};

  u64 first_pressure_ = 0, last_pressure_ = 0;
  u32 pressures_ = 0;      // number of pressure samples, counted until their rate is known
  u32 pressure_rate_ = 0;  // pressure samples a second; 0: unknown
};
