// Base class of accelerometers. In addition to the functions of all sensors, it writes samples into memory that
// processes of the host read, and detects motion.
#pragma once
#include "hub/sensors/kinds/accel_controller.h"
#include "hub/sensors/kinds/motion_sensor.h"

class HMXServiceClient;

enum AccelProperty : u32 {
  kSetMotionThreshold = 9,  // u32 threshold, u32 duration
  kScaleFactors = 25,
  kRecordSize = 81,        // size of a record in the ring of a host's process
  kMotionDetector = 85,    // write: MotionThreshold, read: MotionDetector
  kSharedRecordSize = 86,  // size of a record in the memory that several processes read
  kSteepFilter = 208,
  kLatencyLimit = 225,
};
constexpr u32 kReadClientSampleRingCommandCode = 58;  // command; payload: u64 client

struct MotionThreshold {
  u32 is_on;
  u32 threshold = 0;  // one axis has to reach it; with 16 fractional bits
  u32 duration = 0;   // microseconds above the threshold
};
struct MotionDetector {
  MotionThreshold threshold;
  std::array<u32, 2> unused{};
};
static_assert(sizeof(MotionDetector) == 20);

class Accel : public InertialSensor {
 public:
  constexpr explicit Accel(SensorController& controller) : InertialSensor(controller, kAccelerometerUsage) {}

  // The following functions are for drivers.
  IoStatus setDriverDefaults(u32 full_scale, u32 warm_up, u32 calibration_scale, u64 group_delay);
  void setScaleFactors(u32 a, u32 b) { scale_factors_ = {a, b}; }
  void set_range_table(ChipSettings ranges) { ranges_ = ranges; }
  void set_hardware_motion_detection(bool on) { has_motion_hardware_ = on; }
  void processSample(u64 time, u32 temperature, const Axes& counts, bool is_last_of_batch);

  IoStatus getFullScale(u32& range) override { return readFullScale(range); }
  IoStatus getRangeTable(Writer& out) override;
  void describeClient(const SensorClient& client, std::span<u8> out) override;
  void dumpComponentCheck(u32 section, TaggedWriter& out) override;

  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  IoStatus setPropertyByName(std::string_view name, Bytes data, HMXServiceClient* client) override;
  IoStatus processCommand(u32 code, Bytes data, Writer& out) override;
  IoStatus clientOpen(HMXServiceClient& client) override;
  IoStatus clientClose(HMXServiceClient& client) override;

 protected:
  static constexpr u32 kMaxHostProcessClients = 16;  // maximum number of host processes

  ~Accel() = default;

  // Counters for the chip's own motion detector. No driver uses one yet, so they stay 0.
  u32 motion_samples_ = 0, raw_motion_samples_ = 0;

 private:
  struct Process {
    HMXServiceClient* client = nullptr;
    std::byte* ring = nullptr;
  };

  Process* find(const HMXServiceClient* client);
  void write_shared_memory(u64 time, u32 temperature, const Axes& values) const;
  static void forwardSample(void* client, const HMX_report& report);

  void detect_motion(u64 time, u32 temperature, const Axes& values);
  IoStatus set_threshold(const MotionThreshold& request, Client client);
  void record_latency(u64 time);
  IoStatus set_scale_factors(Reader data);

  struct ScaleFactors {
    u32 a = 0, b = 0;
  } scale_factors_;
  ChipSettings ranges_;
  bool has_motion_hardware_ = false;
  MotionThreshold motion_{};
  u64 motion_start_ = 0;  // time since which at least one axis has reached the threshold; 0: none has
  u32 longest_latency_ = 0, reported_latency_ = 0, latency_limit_ = 0;
  std::array<Process, kMaxHostProcessClients> processes_{};
  u32 sharing_processes_ = 0;  // number of processes that read shared memory instead of a ring
};
