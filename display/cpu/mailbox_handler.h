// Communicates with one of the pipe's small processors. The processor writes a command to one of 128 slots and sends
// the number of the slot. When the command is complete, the slot is marked and its number is sent back.
#pragma once
#include "common/value_ring.h"
#include "display/cpu/controller.h"
#include "display/library/event_source.h"
#include "display/library/ref_counted.h"

class MailboxHandler : public RefCounted {
 public:
  bool prints = false;  // whether log messages of the processor are printed
  UPWorkloop gate;

  void init(GXV::M3Hal_v1& hal, u32 line);
  void set_enable_gated(bool on);          // when off, pending messages are discarded
  void set_outbox_enabled_gated(bool on);  // when off, the processor's messages are not passed on

 protected:
  enum Command : u32 {
    kReportEvent = 0,
    kReportFrameActive = 1,
    kReportFrameInfo = 2,
    kPrintLogLine = 3,
    kReportFatalError = 4
  };
  struct MemoryLayout {
    u32 slots, texts, drop_counters;
    const char* firmware;  // the name that is used in logs
  };
  union Slot {
    u32 word = 0;
    Field32<0, 2> command;
    Bit32<3> is_done;
    Bit32<4> resets;
    Field32<8, 12> entry;
    Field32<8, 14> text;  // position of the text in words
    Field32<15, 21> length;
  };

  explicit MailboxHandler(const MemoryLayout& memory) : memory_(memory) {}
  ~MailboxHandler() override = default;

  virtual void outbox_read_callback(u32 message);
  virtual void message_sent(u32) {}
  // Handles a command of the derived class; returns false if it is unknown.
  virtual bool handle_command(Slot) { return false; }

  static constexpr u32 kSlotCount = 128;
  GXV::M3Hal_v1& hal() const { return *hal_; }
  u32 read_and_clear_drop_count(u32 counter) const;
  // Changes when the outbox is disabled. A message that was received in an earlier generation must be discarded.
  u32 outbox_generation() const { return __atomic_load_n(&generation_, __ATOMIC_RELAXED); }

 private:
  bool irq_filter();
  void handle_interrupts();
  void send_pending_messages();
  void receive();
  void log_dropped_messages();
  static bool check_bounds(u32 offset, u32 length);  // position and length of a text, in words
  void print(u32 index, Slot slot);
  void complete_command(u32 index);
  bool send_gated(u32 message);
  void enable_interrupts(u32 mask);

  const MemoryLayout memory_;
  GXV::M3Hal_v1* hal_ = nullptr;
  GXV::UPInterruptEventSource interrupt_;
  bool is_enabled_ = false, reads_outbox_ = true;
  u32 generation_ = 0;
  u32 mask_ = 0, pending_ = 0;          // bits of MailboxHal::Flag; `pending_` is accessed atomically
  ValueRing<u32, kSlotCount> waiting_;  // messages to the processor
};

// The mailboxes of the processor that analyses the picture. It only sends log messages and reports of fatal errors,
// which the base class handles.
class PCCMailboxHandler final : public MailboxHandler {
 public:
  PCCMailboxHandler() : MailboxHandler({0xC'C00C, 0xC'C20C, 0xC'C40C, "pcc"}) {}
  u32 type_tag() const override { return 'PMBX'; }
};
