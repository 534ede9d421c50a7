// Reports to the light sensor how much of the measured light comes from the display.
#include <algorithm>
#include <cmath>

#include "common/bytes.h"
#include "display/ambient_light/crosstalk.h"
#include "display/ambient_light/service.h"
#include "display/blocks/statistics/light_messages.h"
#include "display/brightness/brightness_util.h"
#include "display/brightness/log.h"
#include "display/registry/config.h"
#include "display/service/requests.h"
#include "kit/services/driver.h"
#include "kit/services/registry.h"

class LTQXTalkService : public LTQService {
  KIT_CLASS(LTQXTalkService, LTQService);

 public:
  constexpr LTQXTalkService() = default;

  bool start(ZLKService* provider) override {
    ZLKService::start(provider);
    parent_ = _ZLKDynamicCast<LTQService>(provider);
    if (!parent_) {
      zlk_log(kLogErrors, "Unable to get parent or cast it to LTQService. Check device tree configuration");
      return false;
    }
    registerService();
    queue_ = make<ZLKDispatchQueue>("alss");
    addNotification(ZLKServiceNotification::registered, [this](ZLKService& service) {
      if (auto* const brightness = _ZLKDynamicCast<BrightnessUtil>(&service)) brightness_ = brightness;
      if (&service == &display_service()) ltq_log(kLtqEvents, "%s: Found GXV service", class_name());
    });
    return true;
  }

  bool respondsToCommand(LTQ::CommandType command) const override {
    return command >= LTQ::kLTQCommandALSSConfig && command <= LTQ::kLTQCommandALSSDisable;
  }

  Ref<ZLKObject> handleCommand(LTQ::CommandType command, LTQ::RawData payload) override {
    switch (command) {
      case LTQ::kLTQCommandALSSConfig:
        if (const auto record = read_payload<LTQ::LightStatisticsRecord>(payload)) configure(*record);
        break;
      case LTQ::kLTQCommandALSSEnable: enable(true); break;
      case LTQ::kLTQCommandALSSDisable: enable(false); break;
      default: zlk_log(kLogErrors, "%s: INVALID command!", __func__);
    }
    return nullptr;
  }

 private:
  void enable(bool on) {
    als_function(on ? kEnableLightStatistics : kDisableLightStatistics, 0, 0);
    is_enabled_ = on;
    // Otherwise, the always-on processor would subtract the light of the last frame from now on.
    if (!on) report(0, _ksq_timebase_now());
  }

  void report(float estimate, u64 time) {
    constexpr float kMax = 32767;
    const LTQ::CrosstalkRecord record{static_cast<s32>(std::clamp(estimate, -kMax, kMax) * 65536), time};
    queue_->enqueue(
        [this, record] { parent_->handleCommand(LTQ::kLTQCommandXTalkResult, bytes_of(record)); });
  }

  void restart_measurement() {
    if (is_enabled_) als_function(kEnableLightStatistics, 0, 0);
  }

  void configure(const LTQ::LightStatisticsRecord& record) {
    if (record.rectangles_used > LTQ::kMaxContentRectangles) {
      zlk_log(kLogErrors, "%u rectangles are more than there are", record.rectangles_used);
      return;
    }
    LightStatisticsSettings settings{};
    ltq_log(kLtqEvents, "ALSSConfig: NumRects: %d, RGB coeffs next", record.rectangles_used);
    for (u32 i = 0; i < std::size(record.colours); ++i) {
      ltq_log(kLtqEvents, "ALSSConfig: %u,", record.colours[i]);
      settings.colours[i] = record.colours[i];
    }
    settings.count = record.rectangles_used;
    for (u32 i = 0; i < settings.count; ++i) {
      const auto& [x, y, width, height] = record.rectangles[i];
      ltq_log(kLtqEvents, "ALSSConfig: gxvALSSConfig.rects[%d].x = %d, y = %d, w = %d, h = %d", i, x, y,
              width, height);
      settings.rectangles[i] = {x, y, width, height};
    }
    set_weights(record);
    als_function(kConfigureLightStatistics, reinterpret_cast<u64>(&settings), 0);
    als_function(kSetLightStatisticsCallback, reinterpret_cast<u64>(&_handleALSStats),
                 reinterpret_cast<u64>(this));
  }

  void set_weights(const LTQ::LightStatisticsRecord& record) {
    CrosstalkModel crosstalk{.calibration_dbv = record.calibration_dbv};
    crosstalk.count = std::min<u32>(record.rectangles_used, static_cast<u32>(crosstalk.weights.size()));
    std::transform(record.weights, record.weights + crosstalk.count, crosstalk.weights.begin(),
                   LTQ::fixed_to_float);
    ltq_log(kLtqEvents, "ALSSConfig: calDBV: %d, calNits: %d", record.calibration_dbv,
            static_cast<int>(dbv_to_nits(record.calibration_dbv)));
    const LockGuard lock(lock_);
    crosstalk_ = crosstalk;
  }

  // Returns whole nits according to the current calibration; 0: unknown.
  float dbv_to_nits(u32 dbv) const {
    return brightness_ ? std::max(std::trunc(brightness_->dbvToNits(dbv)), 0.0f) : 0;
  }

  // Called on a thread of the display.
  static void _handleALSStats(void* context, u32 message, const FrameLightSums* frame) {
    auto* const service = static_cast<LTQXTalkService*>(context);
    const bool is_aborted = message == kLightMeasurementAborted;  // in this case there is no frame
    if (!service || (!frame && !is_aborted)) {
      zlk_log(kLogErrors, "Invalid ALSS args, pFrame:%p,message:%d,refcon:%p",
              static_cast<const void*>(frame), message, context);
      return;
    }
    if (is_aborted)
      zlk_log(kLogErrors, "Received ALSS cb, message: 0x%x, frame: %p", message,
              static_cast<const void*>(frame));
    if (!service->is_enabled_) return;
    if (message == kLightSumsMeasured) {
      service->send_crosstalk(*frame);
      return;
    }
    if (is_aborted) {
      zlk_log(kLogErrors, "kIOBEVALSAbortCapture recvd, restarting ALSS\n");
      service->queue_->enqueue([service] { service->restart_measurement(); });
      return;
    }
    zlk_log(kLogErrors, "%s: Unrecognized command %d received for ALSS!\n", __func__, message);
  }

  void send_crosstalk(const FrameLightSums& frame) {
    std::optional<CrosstalkModel> crosstalk;
    {
      const LockGuard lock(lock_);
      crosstalk = crosstalk_;
    }
    const float calibration_nits = crosstalk ? dbv_to_nits(crosstalk->calibration_dbv) : 0;
    if (calibration_nits == 0) return;
    report(crosstalk->estimate_crosstalk(frame.sums, brightness_->getLastNits() / calibration_nits),
           frame.time);
  }

  LTQService* parent_ = nullptr;
  Ref<ZLKDispatchQueue> queue_;
  BrightnessUtil* brightness_ = nullptr;
  bool is_enabled_ = false;
  _ksq_lock lock_;
  std::optional<CrosstalkModel>
      crosstalk_;  // empty until the host has sent the weights; protected by `lock_`
};

namespace {
constinit LTQXTalkService crosstalk_service;
}

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord ltq_crosstalk_driver =
    make_static_driver(crosstalk_service, ServiceId::ltq_crosstalk, "ltqxtalk-service", ServiceId::ltq_root);
