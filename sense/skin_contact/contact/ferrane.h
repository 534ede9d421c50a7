// What the device's host sets, and the detector in the optical table goes by.
#pragma once
#include "sense/skin_contact/contact/contact_detector.h"
#include "sense/skin_contact/contact/light_comparison.h"

struct FerraneSettings {
  ContactSettings contact;
  LightLimits lights;
  u8 report_tag = 0;
};
extern FerraneSettings ferrane_settings;

struct optical_alg_desc;
extern optical_alg_desc fr_druv;
