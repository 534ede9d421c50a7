// A report that must not be lost, because it contains a new state. If there is no room for the report, it is sent
// as soon as possible, unless a newer report has replaced it.
#pragma once
#include "sense/platform/interfaces/hid_device.h"

class StateReport {
 public:
  static constexpr u32 kMaxSize = 24;

  // Reports that are longer than kMaxSize need a `buffer`.
  constexpr explicit StateReport(u8 interface = kComm, std::span<u8> buffer = {})
      : interface_(interface), buffer_(buffer) {}

  // Must be called by a thread. Returns false if there is no room yet; the report is then sent later.
  bool send(const void* report, u32 length, u32 flags);
  static void send_pending();  // called when the host has read the waiting data

 private:
  std::span<u8> stored_report() { return buffer_.empty() ? std::span<u8>(report_) : buffer_; }
  static void send_pending_reports();  // sends the pending reports for which there is room; requires the lock
  bool try_send() { return comm_iface_send(interface_, stored_report().data(), length_, flags_) == 0; }

  const u8 interface_;
  const std::span<u8> buffer_;
  u8 report_[kMaxSize] = {};
  u32 length_ = 0, flags_ = 0;
  bool is_pending_ = false;
  StateReport* next_ = nullptr;  // the next report that is still to be sent
};
