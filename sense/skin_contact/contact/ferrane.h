// What the device's host sets, and the detector in the optical table goes by.
#pragma once
#include "sense/skin_contact/contact/contact_detector.h"

struct FerraneSettings {
  ContactSettings contact;
  u8 report_tag = 0;
};
extern FerraneSettings ferrane_settings;

// Also the host's, for a detector that runs.
void contact_tune_again();
void contact_keep_undecided(bool on);
ContactCounters& contact_counters();

struct optical_alg_desc;
extern optical_alg_desc fr_druv;
