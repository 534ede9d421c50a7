#include "hub/motion/fall/reports.h"

#include "hub/motion/core/log.h"

void FallReporter::sendImpact(FallImpactRecord& record, bool newImpact, float min_peak) {
  const bool is_sent = record.alertStatus != FallAlert::none;
  if (record.peakMagnitude() < min_peak && !is_sent && !record.isFall && !record.isNearFall &&
      !record.simulatedEvent) {
    QVR_LOG("Dropping impact %d,%d,%d,%d,%f", record.isFall, record.isNearFall, record.alertStatus,
            record.simulatedEvent, record.peakMagnitude());
    return;
  }

  record.updateIndex = newImpact ? 0 : sent_;
  sent_ = static_cast<u8>(record.updateIndex + 1);
  record.id = next_id_++;
  record.sentAt = host.now();
  const bool is_first = record.updateIndex == 0;
  if (record.isFall || alwaysWake || (record.isNearFall && is_first)) {
    host.wake_host_for_fall();
    if (record.isFall && is_sent && keepLastFall) last_fall = record;
  }
  host.send(ImpactReport{.impact = record});

  const bool alerts = record.isFall && record.alertStatus == FallAlert::sent;
  if (!is_first || !(alerts || record.isNearFall)) return;
  host.send(MotionAlarmReport{.is_host_awake = host.is_awake(),
                              .trigger = record.isFall ? kFallAlarm : kNearFallAlarm});
  if (record.isFall)
    QVR_LOG("Sending Fall Alarm");
  else
    QVR_LOG("Sending NearFall Alarm");
}

void FallReporter::sendStatus(u64 impactTimestamp, u8 operatingMode, u64 reason) {
  host.send(FallStatusReport{.operatingMode = operatingMode,
                             .reason = reason,
                             .impactTimestamp = impactTimestamp,
                             .sentAt = host.now()});
}
