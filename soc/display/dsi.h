// Model of the MIPI DSI link to the panel. It has a host controller that sends packets and receives answers, the clock
// and the lanes, and a queue of writes to the controller's registers, which the hardware executes by itself.
#pragma once
#include <deque>
#include <map>

#include "soc/alarm.h"
#include "soc/display/panel.h"
#include "soc/storage.h"

namespace soc {

class DsiLink {
 public:
  DsiLink(ChipInterface& chip, MipiPanel& panel) : chip_(chip), panel_(panel) {}
  DsiLink(const DsiLink&) = delete;

  bool locks = true;  // whether the link's clock becomes stable; otherwise the link does not start
  u32 errors = 0;     // errors to report for the panel's next answer, as bits of interrupt status 1
  Time byte = 800;    // duration of a byte in nanoseconds
  Time replay_delay = kMicrosecond;  // time after which the queue begins to write the registers
  std::map<u32, u8> phy{};           // settings of the clock and the lanes, by address

  void power_off();

  bool is_up() const;                 // returns whether the clock runs and the lanes are ready
  bool has_continuous_clock() const;  // returns whether the clock also runs between packets
  double lane_rate() const;           // in bits per second

 private:
  struct HostRegisters : RegisterStorage {
    explicit HostRegisters(DsiLink& link) : link(link) { reset(); }
    void reset();
    u64 read(u64 offset, int width) override;
    void write(u64 offset, int width, u64 value) override;
    DsiLink& link;
  };
  struct PhyRegisters : RegisterStorage {
    explicit PhyRegisters(DsiLink& link) : link(link) {}
    u64 read(u64 offset, int width) override;
    DsiLink& link;
  };
  struct QueueRegisters : RegisterStorage {
    explicit QueueRegisters(DsiLink& link) : link(link) {}
    void write(u64 offset, int width, u64 value) override;
    DsiLink& link;
  };

  void send(u32 header);
  void read_from_panel(u8 address);
  void finish_read();
  u32 command_status() const;
  void raise_host_interrupts(u32 status, u32 bits);
  void update_interrupt_lines();
  void drive_test_pins(u32 offset, u32 value);
  void replay();
  void raise_queue_events(u32 bits);
  bool is_clock_locked() const;

  ChipInterface& chip_;
  MipiPanel& panel_;
  Time idle_ = 0;  // time at which the last packet is completely sent
  Time clock_started_ = ~Time{0};
  std::vector<u8> payload_;  // data of the next long packet
  std::deque<u32> answer_;   // words of the panel's answer that the firmware has not read yet
  std::vector<u8> arriving_;
  Alarm answered_{chip_, [this] { finish_read(); }};
  Alarm replayed_{chip_, [this] { replay(); }}, exited_{chip_, [this] { raise_queue_events(1 << 6); }};
  std::deque<u32> queued_;  // register writes in the queue, alternately an address and a value
  struct {
    u8 page = 0, address = 0;
    bool expects_page = false;
    Time clock_raised = 0;
    bool was_too_fast = false;
  } test_;

 public:
  HostRegisters host{*this};
  PhyRegisters clocks{*this};
  QueueRegisters queue{*this};
};

}  // namespace soc
