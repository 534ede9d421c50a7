// Runs the handlers of subscriptions regularly while the system's DRAM is powered, instead of on a run loop. Used by
// modules whose data is in the DRAM.
//
//   ChannelReader<CompassSample> fields_{channels::compass};
//   QVREventDramGroupDispatcher dispatcher_;
//   ...
//   fields_.attach<&Collector::on_field>(this);
//   dispatcher_.init<&Collector::handle_all>(this);  // handle_all() calls fields_.handle()
//   dispatcher_.run();
#pragma once
#include "hub/framework/dram/client.h"
#include "kernel/threads/workloop.h"

class QVREventDramGroupDispatcher {
 public:
  template <auto function, typename Object>
  void init(Object* object) {
    init(call_member<function, Object>, object);
  }
  void run();
  void stop();

 private:
  void init(HMX_dram_client::Callback callback, void* object);

  HMX_dram_client client_;
};
