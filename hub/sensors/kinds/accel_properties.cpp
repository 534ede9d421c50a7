#include <algorithm>

#include "hub/framework/log.h"
#include "hub/framework/services/client.h"
#include "hub/framework/services/registry.h"
#include "hub/sensors/kinds/accel.h"

IoStatus Accel::getRangeTable(Writer& out) {
  if (ranges_.empty()) HMX_assert_fail_str("Range table not set");
  return write_values(out, ranges_) ? IoStatus::ok : HMX_failure(IoStatus::bad_argument);
}

IoStatus Accel::getProperty(u32 key, Writer& out, Client client) {
  switch (key) {
    case kScaleFactors: return HMX_reply_u32(out, scale_factors_.a * scale_factors_.b / 100);
    case kRecordSize:
    case kSharedRecordSize: return HMX_reply_u32(out, sizeof(HMX_sample_ring_record));
    case kMotionDetector: return HMX_reply(out, MotionDetector{motion_});
    case kSteepFilter: return controller->getProperty(AccelController::kFilterSelection, out);
    case kLatencyLimit: return HMX_reply_u32(out, latency_limit_);
    default: return InertialSensor::getProperty(key, out, client);
  }
}

// Sets one or both scale factors. The host can also send the factors of two accelerometers in one record, where each
// accelerometer finds its own factors by its tag.
IoStatus Accel::set_scale_factors(Reader data) {
  enum RequestFormat : u32 { kOnlyFirstFactor = 1, kBothFactors, kFactorsByTag };
  struct TaggedScaleFactors {
    u32 tag, a, b, unused;
  };
  if (!scale_factors_.b) return HMX_failure(IoStatus::bad_argument);
  ScaleFactors wanted = scale_factors_;
  const u32 form = data.read<u32>();
  if (form == kOnlyFirstFactor) {
    wanted.a = data.read<u32>();
  } else if (form == kBothFactors) {
    wanted = data.read<ScaleFactors>();
  } else if (form == kFactorsByTag) {
    const auto parts = data.read<std::array<TaggedScaleFactors, 2>>();
    const auto own = std::ranges::find(parts, record->tag, &TaggedScaleFactors::tag);
    if (own == parts.end()) return HMX_failure(IoStatus::bad_argument);
    wanted = {own->a, own->b};
  } else {
    return HMX_failure(IoStatus::bad_argument);
  }
  if (data.failed() || !wanted.a || !wanted.b) return HMX_failure(IoStatus::bad_argument);
  scale_factors_ = wanted;
  return IoStatus::ok;
}

IoStatus Accel::setProperty(u32 key, Bytes data, Client client) {
  if (is_suspended() && key != kSuspended) return HMX_failure(IoStatus::not_ready);
  Reader reader(data);
  switch (key) {
    case kSetMotionThreshold: {
      const auto [threshold, duration] = reader.read<std::array<u32, 2>>();
      if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
      return set_threshold({1, threshold, duration}, client);
    }
    case kMotionDetector: {
      const MotionThreshold request{reader.read<u32>(), reader.read<u32>(), reader.read<u32>()};
      if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
      return set_threshold(request, client);
    }
    case kScaleFactors: return set_scale_factors(reader);
    case kSteepFilter: return controller->setProperty(AccelController::kFilterSelection, data);
    case kLatencyLimit: {
      const u32 limit = reader.read<u32>();
      if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
      latency_limit_ = limit;
      longest_latency_ = reported_latency_ = 0;
      return IoStatus::ok;
    }
    default: return InertialSensor::setProperty(key, data, client);
  }
}

IoStatus Accel::setPropertyByName(std::string_view name, Bytes data, HMXServiceClient* client) {
  if (!client || !find(client)) return HMX_failure(IoStatus::not_found);
  if (name != "reportInterval") return IoStatus::ok;
  Reader reader(data);
  const u32 interval = reader.read<u32>();
  if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
  const IoStatus status = updateReportState(interval, client);
  if (SensorClient* const process = controller->find(client)) process->is_host_process = true;
  if (!interval && client->has_ring()) client->ring.reset();
  return status;
}

IoStatus Accel::processCommand(u32 code, Bytes data, Writer& out) {
  if (code != kReadClientSampleRingCommandCode) return InertialSensor::processCommand(code, data, out);
  if (data.size() != sizeof(u64)) return HMX_failure(IoStatus::bad_argument);
  HMXServiceClient* const client = findClient(Reader(data).read<u64>());
  if (client && client->has_ring()) out.skip(client->ring.read(std::as_writable_bytes(out.free_space())));
  return IoStatus::ok;
}
