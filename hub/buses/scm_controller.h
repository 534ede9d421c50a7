// A bus as register ports see it. Sequencers with an SPI or two wires, and the master that firmware drives itself, stand
// behind this interface.
#pragma once
#include "hub/buses/sequence.h"
#include "kernel/devices/peripherals/dev_pins.h"
#include "kernel/devices/scm/records.h"

class HMXRegisterPort;
struct SCMChannelState;

constexpr KSQ_status KSQ_ST_CHANNEL_FAILED{0x8000'0011};  // the bus has, in the middle of a run

// Of an SPI.
struct HMXBusSetup {
  u32 frequency;  // Hz
  u32 mode;       // 0 to 3
  u32 bits_per_word;
  u32 is_inverted;  // the select line
};

// A port's way to its chip.
struct HMXBusChannel {
  u16 channel;      // of the sequencer; of a master without one: its slot
  u16 bus_address;  // of two wires, or the SPI's select line
  PinController* pin_controller = nullptr;
  u16 pin = 0;  // with which the chip starts runs
  u32 pin_function = 0;
  HMXBusSetup bus_setup{};

  HMXRegisterPort* owner = nullptr;
  SCMChannelState* state = nullptr;
};

// What is called, in interrupt context, when as many runs are complete as the channel collects, or it needs to recover.
struct HMXCompletion {
  KSQ_status (*function)(void* context) = nullptr;
  void* context = nullptr;

  void operator()() const {
    if (function) ignore(function(context));
  }
};

class SCMController {
 public:
  virtual void attachChannel(HMXBusChannel& channel) = 0;
  virtual void configureBus(HMXBusChannel& channel, const HMXBusSetup* setup) = 0;
  virtual void applyBusConfig(HMXBusChannel& channel, const scm_channel_config* configuration) = 0;

  // One run, and its results. Returns when it has ended, at the latest after 50 ms.
  virtual KSQ_status transfer(HMXBusChannel& channel, HMXSequence sequence, std::span<std::byte> result) = 0;

  // Runs that start by themselves, and whose results wait in a ring of so many frames.
  virtual void enableChannel(HMXBusChannel&, u32 /*trigger*/) {}
  virtual void disableChannel(HMXBusChannel&) {}
  virtual void setBuffers(HMXBusChannel&, std::span<std::byte> /*program*/,
                          std::span<std::byte> /*results*/) {}
  virtual void startOneShot(HMXBusChannel&, HMXSequence, HMXCompletion) {}
  virtual void startTriggered(HMXBusChannel&, HMXSequence, u32 /*frames*/, u32 /*trigger*/, HMXCompletion) {}
  virtual void startTimed(HMXBusChannel&, HMXSequence, u32 /*period*/, HMXCompletion) {}  // microseconds
  virtual void startTimedRing(HMXBusChannel&, HMXSequence, u32 /*frames*/, u32 /*period*/, HMXCompletion) {}
  virtual void start(HMXBusChannel&) {}
  virtual void setEnabled(HMXBusChannel&, bool) {}
  virtual void stopTrigger(HMXBusChannel&) {}
  virtual void flush(HMXBusChannel&) {}
  virtual void collect(HMXBusChannel&, u32 /*frames*/) {}  // so many complete it
  virtual void recover(HMXBusChannel&) {}                  // also lets the completion be called again
  virtual void stop(HMXBusChannel&) {}

  // The oldest complete frame, if there is one, with the time in microseconds at which it was begun.
  virtual u32 fetchResult(HMXBusChannel&, HMXSequence, std::span<std::byte>, u64* /*time*/ = nullptr) {
    return 0;
  }
  virtual u32 resultFrameBytes(HMXBusChannel&, HMXSequence) { return 0; }

 protected:
  ~SCMController() = default;
};
