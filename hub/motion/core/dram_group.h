// Runs a subscription's handler while the system's DRAM is powered instead of on a run loop: for handlers that lie there,
// or keep something there.
//
//   ChannelReader<CompassEntry> fields_{channels::compass};
//   QVREventDramGroupDispatcher dispatcher_;
//   ...
//   fields_.attach<&Collector::take_field>(this);
//   dispatcher_.init(fields_);
//   dispatcher_.run();       // from now on, regularly
#pragma once
#include "hub/framework/dram/client.h"
#include "hub/motion/core/events.h"

class QVREventDramGroupDispatcher {
 public:
  void init(QVREvent& event);
  void run();
  void stop();

 private:
  HMX_dram_client client_;
};
