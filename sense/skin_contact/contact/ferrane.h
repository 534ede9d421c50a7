// The host's settings for the detector of skin contact, and the host's requests to the running detector.
#pragma once
#include "sense/skin_contact/contact/contact_detector.h"

struct FerraneSettings {
  ContactSettings contact;
  u8 report_tag = 0;
};
extern FerraneSettings ferrane_settings;

// Requests of the host to a running detector.
void contact_request_gain_tuning();
void contact_keep_undecided_result(bool on);
ContactCounters& contact_counters();

struct optical_alg_desc;
extern optical_alg_desc fr_druv;
