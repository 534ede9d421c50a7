// Drives the link to the panel: brings it up, sends packets to the panel and reads its answers, and changes the link's
// clock while it runs.
//
// All work is done in the gate of its workloop, by whichever thread calls; one packet is under way at a time. What the
// hardware does not do within five seconds stops the image.
#pragma once
#include "common/io_status.h"
#include "display/dsi/register_images.h"
#include "kernel/devices/window.h"
#include "kit/work/workloop.h"

class PanelLink {
 public:
  enum Mode : u8 { kNormal = 0, kLowPower = 1 };

  struct ModeSettings {
    const DisplayTiming* timing;  // null: there is no such mode
    const LinkSettings* link;
  };
  struct Configuration {
    ModeSettings modes[2];  // by Mode
    std::span<const PhySetting> phy;
    u32 version;     // of the hardware
    bool has_queue;  // which may write the controller's registers instead of this core
    bool has_partial_updates;
    bool panics_on_error;
  };
  // Who has the hardware around the link.
  class Owner {
   public:
    virtual void set_link_power(bool on) = 0;
    virtual void set_link_interrupts(bool on) = 0;  // lets them through to this core

   protected:
    ~Owner() = default;
  };
  struct Hardware {
    RegisterWindow host, phy, queue;  // mapped
    u32 host_address;                 // on the queue's bus
    Owner* owner;
  };

  void start(ZLKWorkloop& workloop, const Hardware& hardware, const Configuration& configuration);

  // Packets. A short one has two bytes of parameters. Buffers for answers have at least two, and begin with them.
  IoStatus sendShortCommand(u8 type, u8 first, u8 second);
  IoStatus sendLongCommand(u8 type, std::span<const u8> data);
  IoStatus receiveShortCommand(u8 type, u8* buffer);
  // The length is that of the buffer, then of what has come.
  IoStatus receiveLongCommand(u8 type, u8* buffer, std::size_t* length);

  // The link goes up or down, once each. Then its clock can run between packets, and only then pictures are sent.
  IoStatus enableInterface(bool enable);
  IoStatus enableHighSpeedMode(bool enable);
  IoStatus enableVideo(bool enable);
  IoStatus enableLPM(bool enable);  // chooses the mode while the link is down
  IoStatus enableSWMPR(bool enable);
  IoStatus setPLLFreq(u32 n, u32 m, u32 p);
  void set_agile(bool is_agile) { is_agile_ = is_agile; }  // the clock will be changed while it runs
  IoStatus waitForFrameIdle(bool wait);
  IoStatus pulseClockLane();  // wakes the panel's end; not while a packet is under way

  void stop_lanes();  // in a crash: at once, without anything else

  bool getLinkStatus();
  bool isHighSpeedEnabled() const { return is_fast_; }
  Mode mode() const { return mode_; }
  bool supportsLPM() const { return configuration_.modes[kLowPower].timing; }
  const Configuration& configuration() const { return configuration_; }

  // On the workloop. False: nobody wants to hear of the next one.
  bool handle_interrupt();
  bool handle_queue_interrupt();

 private:
  class Transaction;
  class Use;

  // All that follows works in the gate.
  void bring_up();
  void prepare_registers();
  void program();
  void set_lane(const PhySetting& setting);
  u32 start_clock();  // gives the time that it needs to settle
  void start_lanes(u32 settle);
  void bring_down();
  void set_up(bool is_up);
  void write_masks(bool on);

  void write_host(u32 offset, u32 value) const { write_register32(hardware_.host.base + offset, value); }
  void write_phy(u32 offset, u32 value) const { write_register32(hardware_.phy.base + offset, value); }
  void apply_host(std::initializer_list<u32> offsets) const;
  void apply_phy(std::initializer_list<u32> offsets) const;

  IoStatus send_short(u8 type, u8 first, u8 second);
  IoStatus send_long(u8 type, std::span<const u8> data);
  void put(u32 offset, u32 value);  // into the controller's register, through the queue if that is on
  template <typename Take>
  IoStatus receive(u8 type, const u8* parameters, u32 attempts, Take take);
  void drain_answers();
  IoStatus await_answer(u32 attempts);
  void await_command();

  IoStatus commit_queue();
  IoStatus switch_queue(bool enable);
  template <typename Choose, typename Command, typename GiveUp>
  IoStatus run_queue(Choose choose, Command command, bool& is_done, GiveUp give_up);
  void check_queue(bool is_on) const;
  u64 queue_events() const;  // how far these registers have moved

  Ref<ZLKWorkloop> workloop_;
  Hardware hardware_{};
  Configuration configuration_{};
  DsiRegisters images_[2]{};
  Mode mode_ = kNormal;
  bool has_images_ = false;
  bool is_up_ = false, is_fast_ = false, is_agile_ = false;
  bool uses_queue_ = false, has_committed_ = false, has_left_ = false;
  bool is_busy_ = false;  // with a transaction
  u32 users_ = 0;         // who work with the controller now
  bool is_frame_idle_ = true, is_command_done_ = false;
  u32 errors_ = 0;  // of the answer under way
};
