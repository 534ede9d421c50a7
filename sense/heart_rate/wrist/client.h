// Evaluates the acceleration for the host: whether the watch is worn, and how the wrist moves.
#pragma once
#include "common/io_status.h"
#include "sense/heart_rate/wrist/classifier.h"

struct accel_sample;

enum WristDiagnostic : u8 { kClassifierReports = 1, kDecimatorReports = 2 };
// The host sets these with the requests 0x0E, 0x06, 0x05 and 0x04 to kTelurix. To learn whether the watch is worn, it
// must enable both `classifies` and `sends_motion`, since only the latter requests the acceleration.
struct WristSettings {
  u8 classifies = 0, diagnostics = 0, reports_changes_only = 1, sends_motion = 0;
};
extern WristSettings wrist_settings;

void wrist_accel_client(const accel_sample* sample);
void register_wrist_accel_client();
IoStatus enable_wrist_motion_reports(const u8& on);
IoStatus set_wear_detector_settings(const struct WearDetectorSettingsRecord& change);

struct WearDetectorSettingsRecord {
  u8 detector, threshold, min_percent, windows;
};
struct WearDetectorList {
  WearDetectorSettingsRecord detectors[WristClassifier::kDetectorCount];
};
WearDetectorList wear_detector_settings();
