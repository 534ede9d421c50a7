// Evaluates the acceleration for the host: whether the watch is worn, and how the wrist moves.
#pragma once
#include "common/io_status.h"
#include "sense/heart_rate/wrist/classifier.h"

struct accel_sample;

enum WristDiagnostic : u8 { kClassifierReports = 1, kDecimatorReports = 2 };
struct WristSettings {
  u8 classifies = 0, diagnostics = 0, reports_changes_only = 1, sends_motion = 0;
};
extern WristSettings wrist_settings;

void wrist_accel_client(const accel_sample* sample);
void wrist_start();
IoStatus wrist_send_motion(const u8& on);
IoStatus wrist_change_rule(const struct WristRuleChange& change);

struct WristRuleChange {
  u8 rule, threshold, percent, windows;
};
struct WristRules {
  WristRuleChange rules[WristClassifier::kRules];
};
WristRules wrist_rules();
