// Reports to the host when the wearer went up or down. This module uses the results of the vertical filter, but only
// while other subscribers keep the filter running.
#include "hub/motion/core/modules.h"
#include "hub/motion/elevation/protocol.h"
#include "hub/motion/elevation/rate_segmenter.h"
#include "hub/motion/feeds/compensated_pressure.h"

namespace {
class ElevationSegmentsModule final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop& motion, QVRHMXService& service) override {
    using Self = ElevationSegmentsModule;
    service_ = &service;
    vertical_.attach<&Self::on_vertical_motion>(this, motion);
    vertical_.enable();
    steps_.attach<&Self::on_steps>(this, motion);
    steps_.signal();
    elevation_.attach<&Self::on_elevation>(this, motion);
    elevation_.signal();
  }

  void onCommand(const MotionCommand& command) override {
    if (!correction_.is_changed_by(command)) return;
    vertical_.skipToNewest();
    segmenter_.interrupt();
  }

 private:
  void on_vertical_motion(const VerticalMotionSample& entry) { segmenter_.onFilterSample(entry); }
  void on_steps(const StepRecord& record) { segmenter_.onStepRecord(record, HMX_get_time()); }
  void on_elevation(const ElevationRecord& record) { segmenter_.onElevationRecord(record); }

  static void report(void* module, const VerticalMotionSegment& segment) {
    static_cast<ElevationSegmentsModule*>(module)->service_->publish(
        ElevationSegmentReport{.start = segment.start,
                               .end = segment.end,
                               .now = HMX_get_time(),
                               .slope = segment.slope,
                               .probability = segment.probability,
                               .altitude_change = segment.altitudeChange,
                               .residual = segment.residual,
                               .is_valid_climb = segment.is_valid_climb(),
                               .is_big = segment.bigMove});
  }

  QVRHMXService* service_ = nullptr;
  QVRVerticalRateSegmenter segmenter_{report, this};
  PressureCorrectionMonitor correction_;
  ChannelReader<VerticalMotionSample> vertical_{channels::vertical_motion};
  Subscription<StepRecord> steps_{topics::stepGroup};
  Subscription<ElevationRecord> elevation_{topics::elevation};
};

constinit ElevationSegmentsModule vertical_segments;
}  // namespace

MOTION_MODULE(vertical_segments, vertical_segments);
