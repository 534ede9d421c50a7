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
#include "common/places.h"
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

#define MOTION_MODULE(place, object) TAKE_PLACE(motion_modules, place, object)

#define ALL_MOTION_MODULES(PLACE) \
  PLACE(impact_collection)        \
  PLACE(gesture)                  \
  PLACE(gyro_bias_estimation)     \
  PLACE(six_axis_engine)          \
  PLACE(sensor_recording)         \
  PLACE(elevation)                \
  PLACE(ambient_light)            \
  PLACE(ski_tracker)              \
  PLACE(gyro_bias_report)         \
  PLACE(pressure_producer)        \
  PLACE(alarms)                   \
  PLACE(pressure)                 \
  PLACE(compass_feed)             \
  PLACE(vertical_segments)        \
  PLACE(sedentary_alarm)          \
  PLACE(step_relay)               \
  PLACE(activity_relay)           \
  PLACE(compass_calibration)      \
  PLACE(activity)                 \
  PLACE(impact_trigger)           \
  PLACE(vertical_filter)          \
  PLACE(device_motion)            \
  PLACE(fall)                     \
  PLACE(fast_accelerometer)       \
  PLACE(sensing_link)             \
  PLACE(gyroscope_feed)           \
  PLACE(magnetic_disturbance)     \
  PLACE(raw_gyroscope)

DECLARE_PLACES(motion_modules, QVRMotionModule, ALL_MOTION_MODULES)

void start_motion_modules(RunLoop& motion, QVRHMXService& service);
void show_motion_modules(const MotionCommand& command);
