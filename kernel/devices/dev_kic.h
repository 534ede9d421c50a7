// The interrupt controller in the coprocessor's wrapper, the hardware block that also contains the mailbox and clocks.
// It attaches, masks and dispatches all interrupt lines of the image.
#pragma once
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/devices/hash_table.h"
#include "kernel/devices/interrupt_lines.h"

// Identifies a line: 0x10005 is external line 5.
union InterruptSpecifier {
  enum Type : u32 { external = 1, mailbox = 4, unmanaged = 6, group = 7 };
  static constexpr u32 kGroupSize = 8;  // the lines of a group are treated as one

  u32 word = 0;
  Field32<0, 9> line;
  Field32<16, 18> type;
};

struct InterruptController : KSQ_dev_handle {
  static constexpr u32 kNoLine = 0xFFFF'FFFF;
  static constexpr u32 kIrq = 0, kFiq = 1;           // arguments of `dispatch`
  static constexpr u32 kSoftwareRaisedFlag = 0x200;  // flag of `configure`: the line is raised by software

  KSQ_status start(u32 state);
  KSQ_status reset();
  void suspend(u32 state);
  void resume(u32 state);
  KSQ_status control(u32 selector, u64 argument, void* result);

  void dispatch(u32 kind);  // handles all pending interrupts
  void handle_next();       // handles the first pending interrupt; defined in interrupt_dispatch.h
  u32 current() const;      // the line being handled, or kNoLine
  bool is_being_handled(u32 specifier) const;

  // Returns whether the line was enabled before. If the line's own handler calls this function, the new state applies
  // after the handler has returned.
  bool set_enabled(u32 specifier, bool on);
  KSQ_status raise(u32 specifier);
  KSQ_status attach(u32 specifier, KSQ_interrupt_handler handler, void* context);
  KSQ_status configure(u32 specifier, u32 flags);

  struct Methods {
    static constexpr DeviceMethod<3, void(u32 kind)> dispatch{};
    static constexpr DeviceMethod<4, u32()> current{};
    static constexpr DeviceMethod<5, bool(u32 specifier, bool on)> set_enabled{};
    static constexpr DeviceMethod<6, KSQ_status(u32 specifier)> raise{};
    static constexpr DeviceMethod<7, KSQ_status(u32 specifier, KSQ_interrupt_handler, void* context)>
        attach{};
    static constexpr DeviceMethod<9, KSQ_status(u32 specifier, u32 flags)> configure{};
    static constexpr DeviceMethod<17, bool(u32 specifier)> is_being_handled{};
  };

 private:
  struct Handler;

  // Returns the line's entry in one of the arrays below, or null if the line's handler is in `handlers_`.
  Handler** handler_slot(u32 line);
  Handler* find(u32 line);
  Handler* find_unmanaged_handler(u32 line);
  KSQ_status find_or_create_handler(u32 specifier, Handler** handler);

  Handler* external_[128]{};  // indexed by line
  Handler* mailboxes_[16]{};
  Handler* groups_[2]{};
  _ksq_hash_table handlers_{};  // for lines of the type InterruptSpecifier::unmanaged
  const Handler* current_ = nullptr;
  // The bit that is written to the unmask register when the current line's handler returns. 0: the handler has disabled
  // the line, so it stays masked.
  u32 unmasked_after_ = 0;
  u32 saved_masks_[4]{};
};

// The platform's start-up code sets the controller's methods. Before that, no handler can be attached.
extern const KSQ_dev_method kInterruptControllerMethods[18];
extern InterruptController KSQ_dev_wrapper_icu;
