// An endpoint that exchanges one short record at a time through a few registers. Subclasses define how the other side
// is notified.
#pragma once
#include "hub/framework/endpoints/endpoint.h"

class SharedControlBlockEndpoint : public HMXEndpoint {
 public:
  static constexpr u32 kMaxRecordSize = 64;

  bool enqueueReport(u32 connection, std::span<const PayloadPart> parts, u32 flags, u32 reason) override;
  bool write_stored_report(u32 connection, std::span<const PayloadPart> parts, u32 flags) override;
  void send_stored_reports() override;

 protected:
  constexpr SharedControlBlockEndpoint(const EndpointSetup& setup, EndpointAdapter& adapter)
      : HMXEndpoint(setup, adapter) {}
  ~SharedControlBlockEndpoint() = default;

  void set_block(volatile u32* words, u32 size) {
    block_ = words;
    capacity_ = size;
  }

  virtual bool canSend() const = 0;          // returns whether the other side has read the last record
  virtual void signalPeer(u8 sequence) = 0;  // notifies the other side of a new record

  volatile u32* block_ = nullptr;
  u32 capacity_ = 0;  // in bytes
  u16 sent_ = 0, dropped_ = 0;
};
