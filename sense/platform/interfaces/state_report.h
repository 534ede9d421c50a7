// A report that tells a state which the host must not miss. If there is no room for it, it leaves as soon as there is some,
// unless a newer one has taken its place.
#pragma once
#include "sense/platform/interfaces/hid_device.h"

class StateReport {
 public:
  static constexpr u32 kLargest = 24;

  constexpr explicit StateReport(u8 interface = kComm) : interface_(interface) {}

  bool send(const void* report, u32 length, u32 flags);  // in threads. False: there is no room yet
  static void send_owed();                               // the host has read what there was

 private:
  bool try_send() const { return comm_iface_send(interface_, report_, length_, flags_) == 0; }

  const u8 interface_;
  u8 report_[kLargest] = {};
  u32 length_ = 0, flags_ = 0;
  bool is_owed_ = false;
  StateReport* next_ = nullptr;  // that is owed
};
