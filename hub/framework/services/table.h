// All services of the image, in the order in which they are started and searched. The order also determines their IDs,
// which the host uses. The file that implements a service assigns it to its place here:
//
//   constinit Gyroscope gyroscope;
//   SERVICE(bmi284_gyroscope, gyroscope);
//
// A place without an implementation stays empty, so tests and other images can contain only the services that they
// need.
#pragma once
#include "common/slots.h"
#include "hub/framework/services/service.h"

#define SERVICE(place, object) FILL_SLOT(hub_services, place, object)

// Parameters: place, name, flags, tag, ID (0: determined by the order).
#define ALL_SERVICES(SLOT)                                         \
  SLOT(application, "HMXApp", kInternal, 0, 0)                     \
  SLOT(bmi262_accelerometer, "accel", 0, 0, 0)                     \
  SLOT(bmi262_gyroscope, "gyro", 0, 0, 0)                          \
  SLOT(profile, "profile", kInternal, 0, 0)                        \
  SLOT(systick, "systick", kInternal, 0, 0)                        \
  SLOT(baseband, "baseband", kInternal, 0, 0)                      \
  SLOT(smc_control, "smc-control", kInternal, 0, 0)                \
  SLOT(smc, "smc", kInternal, 0, 0)                                \
  SLOT(display_control, "pyx-control", kInternal, 0, 0)            \
  SLOT(bmi262, "bmi262", kNoEndpoint, 0, 0)                        \
  SLOT(bmi284tc, "bmi284tc", kInternal, 0, 0)                      \
  SLOT(bmi284tc_accelerometer, "accel", 0, 0, 0)                   \
  SLOT(bmi284tc_gyroscope, "gyro", 0, 0, 0)                        \
  SLOT(bmi284, "bmi284", kInternal, 0, 0)                          \
  SLOT(bmi284_accelerometer, "accel", 0, 0, 0)                     \
  SLOT(bmi284_gyroscope, "gyro", 0, 0, 0)                          \
  SLOT(bap482_pressure, "pressure", 0, 0, 0)                       \
  SLOT(bap482_early_pressure, "pressure", 0, 0, 0)                 \
  SLOT(hscdtd602a_compass, "compass", 0, 0, 0)                     \
  SLOT(tld3170_compass, "compass", 0, 'Cmps', 0)                   \
  SLOT(battery_channel, "batt-channel", 0, 0, 0)                   \
  SLOT(battery_adc, "batt-adc", kInternal, 0, 0)                   \
  SLOT(display_channel, "disp-channel", 0, 0, 0)                   \
  SLOT(display_adc, "disp-adc", kInternal, 0, 0)                   \
  SLOT(adc, "adc", 0, 0, 0)                                        \
  SLOT(wake_hint, "wakehint", 0, 0, 0)                             \
  SLOT(package_temperature, "sip-temp", 0, 'TITE', 0)              \
  SLOT(radio_temperature, "bcm-temp", 0, 'TIbE', 0)                \
  SLOT(simple_orientation, "simple_orientation", 0, 0, 0)          \
  SLOT(sensing_motion, "cvl_motion", 0, 0, 0x481)                  \
  SLOT(sensing_detent, "cvl_detent", 0, 0, 0x482)                  \
  SLOT(sensing_comm, "cvl_comm", 0, 0, 0x483)                      \
  SLOT(haptics_manager, "bev-haptics-manager", kInternal, 0, 0)    \
  SLOT(ranging_transport, "rhune", kInternal, 0, 0)                \
  SLOT(bluetooth_control, "bev-pelmo-bt-control", kInternal, 0, 0) \
  SLOT(device_motion, "devmotion", 0, 0, 0)                        \
  SLOT(gesture, "gesture", 0, 0, 0)                                \
  SLOT(device_motion6, "devmotion6", 0, 0, 0)                      \
  SLOT(motion, "qvra", 0, 0, 0)                                    \
  SLOT(audio, "bev-audio", kInternal, 0, 0)                        \
  SLOT(light_crosstalk, "alsxtalk", 0, 0, 0x162E)                  \
  SLOT(light, "als", 0, 0, 0)                                      \
  SLOT(sound_exposure, "bev-envsense", kInternal, 0, 0)            \
  SLOT(ranging_supervisor, "rhune-supervisor", 0, 0, 0)            \
  SLOT(voice_detection, "bev-vadde", 0, 0, 0)                      \
  SLOT(temperature_batches, "temp-service", 0, 0, 0)

DECLARE_SLOTS(hub_services, HMXService, ALL_SERVICES)
