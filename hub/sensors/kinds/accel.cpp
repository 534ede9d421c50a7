#include "hub/sensors/kinds/accel.h"

#include <algorithm>
#include <cstdlib>

#include "hub/framework/log.h"
#include "hub/framework/services/client.h"
#include "hub/framework/services/registry.h"
#include "kernel/crash.h"

namespace {
constexpr u32 kClientRingSize = 8192;
}

IoStatus Accel::setDriverDefaults(u32 full_scale, u32 warm_up, u32 calibration_scale, u64 group_delay) {
  setScaleFactors(5000, 200);
  return set_defaults(full_scale, warm_up, calibration_scale, group_delay);
}

// Functions that process samples.

void Accel::processSample(u64 time, u32 temperature, const Axes& counts, bool is_last_of_batch) {
  const u64 when = time - group_delay_;
  if (!shouldEmit(when)) return;
  const bool is_due = controller->isDue(when);
  const bool detects = !has_motion_hardware_ && motion_.is_on;
  const bool is_shared = sharing_processes_;
  const Axes values = is_due || detects || is_shared ? convertSample(counts, 1000) : Axes{};
  if (is_due) emit_periodic_sample(kAccelerationSample, when, temperature, values);
  if (is_shared && !controller->host_sleeps) write_shared_memory(when, temperature, values);
  if (detects) detect_motion(when, temperature, values);
  if (is_last_of_batch) record_latency(when);
}

// Measures the latency of the samples. The host can set a limit; if a sample exceeds it, the image stops for diagnosis.
void Accel::record_latency(u64 time) {
  constexpr u32 kWorthTelling = 1001;
  const u64 now = HMX_get_time();
  longest_latency_ = std::max(longest_latency_, now > time ? static_cast<u32>(now - time) : 0);
  if (longest_latency_ > reported_latency_) {
    if (longest_latency_ >= kWorthTelling)
      HMX_log(kLogDebug, "Accel latency increased from %d to %d", reported_latency_, longest_latency_);
    reported_latency_ = longest_latency_;
  }
  if (latency_limit_ && longest_latency_ > latency_limit_) KSQ_abort("latency too large");
}

// Functions that detect motion.

void Accel::detect_motion(u64 time, u32 temperature, const Axes& values) {
  const auto is_below = [&](s32 value) { return std::abs(s64{value}) < motion_.threshold; };
  if (std::ranges::all_of(values, is_below)) {
    motion_start_ = 0;
    return;
  }
  if (motion_start_ <= start_time()) motion_start_ = time;  // motion from before a pause does not count
  if (time - motion_start_ > motion_.duration)
    emitSampleDirect(kAccelerationSample, time, temperature, values, true);
}

// Sets a client's threshold for the motion detection. The lowest threshold of all clients is used.
IoStatus Accel::set_threshold(const MotionThreshold& request, Client client) {
  if (request.is_on > 1) return HMX_failure(IoStatus::unsupported);
  if (request.is_on) {
    if (!controller->set(client, SensorClient::kThreshold, request.threshold) ||
        !controller->set(client, SensorClient::kMeasurementDuration, request.duration))
      return HMX_failure(IoStatus::no_resources);
    motion_start_ = 0;
    motion_ = {.is_on = 1,
               .threshold = controller->clientMinimum(SensorClient::kThreshold, false),
               .duration = controller->clientMinimum(SensorClient::kMeasurementDuration, false)};
  } else {
    motion_ = {0};
    motion_samples_ = raw_motion_samples_ = 0;
  }
  if (!motion_.threshold) motion_.is_on = 0;
  return motion_.is_on && !is_running() ? IoStatus::ok : updateReportState();
}

// Functions for the host's processes that read the accelerometer

Accel::Process* Accel::find(const HMXServiceClient* client) {
  const auto found = std::ranges::find(processes_, client, &Process::client);
  return found == processes_.end() ? nullptr : &*found;
}

IoStatus Accel::clientOpen(HMXServiceClient& client) {
  Process* const place = find(nullptr);
  if (!place) return HMX_failure(IoStatus::no_resources);
  std::byte* ring = nullptr;
  if (client.has_ring()) {
    ring = static_cast<std::byte*>(std::malloc(kClientRingSize));
    const bool is_attached = ring && client.attachRingStorage(std::span(ring, kClientRingSize));
    if (!is_attached ||
        HMX_service_register_data_callback(record, forwardSample, &client, &client) != IoStatus::ok) {
      std::free(ring);
      return HMX_failure(IoStatus::no_space);
    }
  }
  *place = {&client, ring};
  if (!ring) ++sharing_processes_;
  return IoStatus::ok;
}

IoStatus Accel::clientClose(HMXServiceClient& client) {
  if (Process* const process = find(&client)) {
    if (process->ring) {
      ignore(HMX_service_unregister_data_callback(record, forwardSample, &client, &client));
      std::free(process->ring);
    } else {
      --sharing_processes_;
    }
    *process = {};
  }
  controller->remove(&client);
  return updateReportState();
}

void Accel::forwardSample(void* client, const HMX_report& report) {
  if (report.header.type != kAccelerationSample || report.payload.size() != sizeof(HMX_motion_sample)) return;
  const auto sample = Reader(report.payload).read<HMX_motion_sample>();
  if (sample.event) return;
  const HMX_sample_ring_record record{kAccelerationSample, report.header.time, sample};
  if (!static_cast<HMXServiceClient*>(client)->ring.write(bytes_of(record)))
    ignore(HMX_failure(IoStatus::no_space));
}

void Accel::write_shared_memory(u64 time, u32 temperature, const Axes& values) const {
  constexpr u64 kTimeIsBeside = 0x7FFF'FFFF'FFFF'FFFF;
  const auto [x, y, z] = values;
  const HMX_motion_sample sample{.number = static_cast<u16>(sample_counter()),
                                 .event = 0,
                                 .x = x,
                                 .y = y,
                                 .z = z,
                                 .temperature = static_cast<s32>(temperature)};
  const HMX_sample_ring_record record{kInternalAccelerationSample, kTimeIsBeside, sample};
  for (const auto& [client, ring] : processes_)
    if (client && !ring) client->buffer.write(time, std::array{bytes_of(record)});
}

// Functions that provide data for diagnosis.

void Accel::describeClient(const SensorClient& client, std::span<u8> out) {
  if (!client.threshold) return;
  struct [[gnu::packed]] {
    u8 has_threshold;
    u32 threshold, duration;
  } const motion{1, client.threshold, client.duration};
  Writer(out).write(motion);
}

void Accel::dumpComponentCheck(u32 section, TaggedWriter& out) {
  InertialSensor::dumpComponentCheck(section, out);
  if (section != 3) return;
  out << "motion-det: " << motion_.is_on << " hw=" << u32{has_motion_hardware_}
      << " thr=" << motion_.threshold << " time=" << motion_.duration << " smpl=" << motion_samples_
      << " raw=" << raw_motion_samples_;
  _hmx_tlv_append_end(out);
}
