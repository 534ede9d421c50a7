// Controls the link to the panel: starts it, sends packets, reads the answers, and changes the clock while the link is
// active.
//
// Everything runs in the gate of the workloop, on the thread of the caller. Only one packet is transferred at a time.
// If the hardware does not respond within five seconds, the image stops.
#pragma once
#include "common/io_status.h"
#include "display/dsi/register_images.h"
#include "kernel/devices/window.h"
#include "kit/work/workloop.h"

class PanelLink {
 public:
  enum Mode : u8 { kNormal = 0, kLowPower = 1 };

  struct ModeSettings {
    const DisplayTiming* timing;  // null if the mode does not exist
    const LinkSettings* link;
  };
  struct Configuration {
    ModeSettings modes[2];  // indexed by Mode
    std::span<const PhySetting> phy;
    u32 version;     // version of the hardware
    bool has_queue;  // whether a hardware queue can write the link's registers in place of this core
    bool has_partial_updates;
    bool panics_on_error;
  };
  // The service that controls the power and the interrupts of the link.
  class Owner {
   public:
    virtual void set_link_power(bool on) = 0;
    virtual void route_link_interrupts(bool on) = 0;  // lets the interrupts of the link reach this core
    virtual void set_link_interrupts(bool on) = 0;    // lets this core handle them

   protected:
    ~Owner() = default;
  };
  struct Hardware {
    RegisterWindow host, phy, queue;  // mapped registers of the host controller, the lanes and the queue
    u32 host_address;                 // physical address of the host controller's registers, for the queue
    Owner* owner;
  };

  void start(ZLKWorkloop& workloop, const Hardware& hardware, const Configuration& configuration);

  // Packets. A short packet has two bytes of parameters. Buffers for answers have at least two bytes and initially
  // contain the parameters of the request.
  IoStatus sendShortCommand(u8 type, u8 first, u8 second);
  IoStatus sendLongCommand(u8 type, std::span<const u8> data);
  IoStatus receiveShortCommand(u8 type, u8* buffer);
  // Before the call, `*length` is the size of the buffer; afterwards, it is the number of bytes received.
  IoStatus receiveLongCommand(u8 type, u8* buffer, std::size_t* length);

  // Runs a function that starts or stops the link and the panel in several steps. First waits until no other thread is
  // running such a function, because the gate is open while a packet waits in the link's queue.
  template <typename Action>
  IoStatus run_change(Action action) {
    return workloop_->runExclusiveAction(is_changing_, action);
  }

  // The steps of starting and stopping the link. After `enableInterface`, the clock can be switched to high speed,
  // which is necessary for video.
  IoStatus enableInterface(bool enable);
  IoStatus enableHighSpeedMode(bool enable);
  IoStatus enableVideo(bool enable);
  IoStatus enableLPM(bool enable);  // selects kLowPower or kNormal; must only be called while the link is off
  IoStatus enableSWMPR(bool enable);
  IoStatus setPLLFreq(u32 n, u32 m, u32 p);
  // Sets whether the clock may be changed while the link is active.
  void allow_clock_changes(bool allowed) { is_agile_ = allowed; }
  IoStatus waitForFrameIdle(bool wait);
  IoStatus pulseClockLane();  // wakes the panel's side of the link; must not be called while a packet is sent

  void stop_lanes();  // called after a crash; stops immediately

  bool getLinkStatus();
  bool isHighSpeedEnabled() const { return is_fast_; }
  Mode mode() const { return mode_; }
  bool supportsLPM() const { return configuration_.modes[kLowPower].timing; }
  const Configuration& configuration() const { return configuration_; }

  // Called on the workloop. They return false if no further interrupt is expected.
  bool handle_interrupt();
  bool handle_queue_interrupt();

 private:
  class Transaction;
  class LinkUserGuard;

  // The functions below run in the gate.
  void bring_up_link();
  void prepare_registers();
  void program();
  void set_phy_register(const PhySetting& setting);
  u32 start_clock();  // returns the time until the clock is stable
  void start_lanes(u32 settle);
  void bring_down_link();
  void set_link_up(bool is_up);
  void set_interrupts_enabled(bool on);

  void write_host_controller_register(u32 offset, u32 value) const {
    write_register32(hardware_.host.base + offset, value);
  }
  void write_phy_register(u32 offset, u32 value) const {
    write_register32(hardware_.phy.base + offset, value);
  }
  void write_host_controller_registers(std::initializer_list<u32> offsets) const;
  void write_phy_registers(std::initializer_list<u32> offsets) const;

  IoStatus send_short_packet(u8 type, u8 first, u8 second);
  IoStatus send_long_packet(u8 type, std::span<const u8> data);
  // Writes a register of the controller, through the queue if that is enabled.
  void write_packet_word(u32 offset, u32 value);
  template <typename ReadAnswer>
  IoStatus receive(u8 type, const u8* parameters, u32 attempts, ReadAnswer read_answer);
  void drain_answers();
  IoStatus await_answer(u32 attempts);
  void wait_for_command_done();

  IoStatus commit_queue();
  IoStatus switch_queue(bool enable);
  template <typename Select, typename Command, typename OnTimeout>
  IoStatus run_queue_command(Select select, Command command, bool& is_done, OnTimeout on_timeout);
  void check_queue_state(bool is_on) const;
  // Offset of the queue's event registers, which depends on the version of the hardware.
  u64 queue_event_registers_offset() const;

  Ref<ZLKWorkloop> workloop_;
  Hardware hardware_{};
  Configuration configuration_{};
  DsiRegisters images_[2]{};
  Mode mode_ = kNormal;
  bool has_images_ = false;  // whether `images_` was calculated
  // `is_fast_`: the clock runs at high speed. `is_agile_`: it may be changed while the link is active.
  bool is_up_ = false, is_fast_ = false, is_agile_ = false;
  // `has_committed_`, `has_exited_`: events of the queue that run_queue_command() waits for.
  bool uses_queue_ = false, has_committed_ = false, has_exited_ = false;
  bool is_changing_ = false;  // whether run_change() is active
  bool is_busy_ = false;      // whether a transaction is active
  u32 users_ = 0;             // number of functions that are using the controller
  bool is_frame_idle_ = true, is_command_done_ = false;
  u32 errors_ = 0;  // errors of the current answer
};
