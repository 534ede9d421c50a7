// The motion modules of the image: objects that the motion service starts, and to which it passes each command of the
// host. ALL_MOTION_MODULES lists all modules in the order of these calls. The file of a module registers its object for
// a place in this list:
//
//   constinit SedentaryModule sedentary;
//   MOTION_MODULE(sedentary_alarm, sedentary);
//
// A place whose file is not linked stays empty, so that an image or a test contains only the modules that it needs.
// Modules never call each other: they exchange results through topics (topics.h).
#pragma once
#include "common/slots.h"
#include "hub/motion/core/commands.h"
#include "hub/motion/core/log.h"
#include "hub/motion/core/service.h"
#include "hub/motion/core/topics.h"

class QVRMotionModule {
 public:
  // Called once on the main run loop, to subscribe to topics and find sensors. Handlers should run on the motion run
  // loop, unless they only send requests to a sensor.
  virtual void onSystemReady(RunLoop& motion, QVRHMXService& service) = 0;
  virtual void onCommand(const MotionCommand&) {}  // called on the motion run loop

 protected:
  ~QVRMotionModule() = default;
};

#define MOTION_MODULE(slot, object) FILL_SLOT(motion_modules, slot, object)

#define ALL_MOTION_MODULES(SLOT) \
  SLOT(impact_collection)        \
  SLOT(gesture)                  \
  SLOT(gyro_bias_estimation)     \
  SLOT(six_axis_engine)          \
  SLOT(sensor_recording)         \
  SLOT(elevation)                \
  SLOT(ambient_light)            \
  SLOT(ski_tracker)              \
  SLOT(gyro_bias_report)         \
  SLOT(pressure_producer)        \
  SLOT(alarms)                   \
  SLOT(pressure)                 \
  SLOT(compass_feed)             \
  SLOT(vertical_segments)        \
  SLOT(sedentary_alarm)          \
  SLOT(step_relay)               \
  SLOT(activity_relay)           \
  SLOT(compass_calibration)      \
  SLOT(activity)                 \
  SLOT(impact_trigger)           \
  SLOT(vertical_filter)          \
  SLOT(device_motion)            \
  SLOT(fall)                     \
  SLOT(high_rate_accelerometer)  \
  SLOT(sensing_link)             \
  SLOT(gyroscope_feed)           \
  SLOT(magnetic_disturbance)     \
  SLOT(raw_gyroscope)

DECLARE_SLOTS(motion_modules, QVRMotionModule, ALL_MOTION_MODULES)

void start_motion_modules(RunLoop& motion, QVRHMXService& service);
void configure_motion_modules(const MotionCommand& command);
