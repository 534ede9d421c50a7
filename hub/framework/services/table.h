// All services of the image, in the order in which they are started and searched. The order also determines their IDs,
// which the host uses. The file that implements a service assigns it to its place here:
//
//   constinit Gyroscope gyroscope;
//   SERVICE(bmi284_gyroscope, gyroscope);
//
// A place without an implementation stays empty, so tests and other images can contain only the services that they
// need.
#pragma once
#include "common/places.h"
#include "hub/framework/services/service.h"

#define SERVICE(place, object) TAKE_PLACE(hub_services, place, object)

// Parameters: place, name, flags, tag, ID (0: determined by the order).
#define ALL_SERVICES(PLACE)                                         \
  PLACE(application, "HMXApp", kInternal, 0, 0)                     \
  PLACE(bmi262_accelerometer, "accel", 0, 0, 0)                     \
  PLACE(bmi262_gyroscope, "gyro", 0, 0, 0)                          \
  PLACE(profile, "profile", kInternal, 0, 0)                        \
  PLACE(systick, "systick", kInternal, 0, 0)                        \
  PLACE(baseband, "baseband", kInternal, 0, 0)                      \
  PLACE(smc_control, "smc-control", kInternal, 0, 0)                \
  PLACE(smc, "smc", kInternal, 0, 0)                                \
  PLACE(display_control, "pyx-control", kInternal, 0, 0)            \
  PLACE(bmi262, "bmi262", kNoEndpoint, 0, 0)                        \
  PLACE(bmi284tc, "bmi284tc", kInternal, 0, 0)                      \
  PLACE(bmi284tc_accelerometer, "accel", 0, 0, 0)                   \
  PLACE(bmi284tc_gyroscope, "gyro", 0, 0, 0)                        \
  PLACE(bmi284, "bmi284", kInternal, 0, 0)                          \
  PLACE(bmi284_accelerometer, "accel", 0, 0, 0)                     \
  PLACE(bmi284_gyroscope, "gyro", 0, 0, 0)                          \
  PLACE(bap482_pressure, "pressure", 0, 0, 0)                       \
  PLACE(bap482_early_pressure, "pressure", 0, 0, 0)                 \
  PLACE(hscdtd602a_compass, "compass", 0, 0, 0)                     \
  PLACE(tld3170_compass, "compass", 0, 'Cmps', 0)                   \
  PLACE(battery_channel, "batt-channel", 0, 0, 0)                   \
  PLACE(battery_adc, "batt-adc", kInternal, 0, 0)                   \
  PLACE(display_channel, "disp-channel", 0, 0, 0)                   \
  PLACE(display_adc, "disp-adc", kInternal, 0, 0)                   \
  PLACE(adc, "adc", 0, 0, 0)                                        \
  PLACE(wake_hint, "wakehint", 0, 0, 0)                             \
  PLACE(package_temperature, "sip-temp", 0, 'TITE', 0)              \
  PLACE(radio_temperature, "bcm-temp", 0, 'TIbE', 0)                \
  PLACE(simple_orientation, "simple_orientation", 0, 0, 0)          \
  PLACE(sensing_motion, "cvl_motion", 0, 0, 0x481)                  \
  PLACE(sensing_detent, "cvl_detent", 0, 0, 0x482)                  \
  PLACE(sensing_comm, "cvl_comm", 0, 0, 0x483)                      \
  PLACE(haptics_manager, "bev-haptics-manager", kInternal, 0, 0)    \
  PLACE(ranging_transport, "rhune", kInternal, 0, 0)                \
  PLACE(bluetooth_control, "bev-pelmo-bt-control", kInternal, 0, 0) \
  PLACE(device_motion, "devmotion", 0, 0, 0)                        \
  PLACE(gesture, "gesture", 0, 0, 0)                                \
  PLACE(device_motion6, "devmotion6", 0, 0, 0)                      \
  PLACE(motion, "qvra", 0, 0, 0)                                    \
  PLACE(audio, "bev-audio", kInternal, 0, 0)                        \
  PLACE(light_crosstalk, "alsxtalk", 0, 0, 0x162E)                  \
  PLACE(light, "als", 0, 0, 0)                                      \
  PLACE(sound_exposure, "bev-envsense", kInternal, 0, 0)            \
  PLACE(ranging_supervisor, "rhune-supervisor", 0, 0, 0)            \
  PLACE(voice_detection, "bev-vadde", 0, 0, 0)                      \
  PLACE(temperature_batches, "temp-service", 0, 0, 0)

DECLARE_PLACES(hub_services, HMXService, ALL_SERVICES)
