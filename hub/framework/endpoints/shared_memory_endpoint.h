// Endpoints with rings in shared memory. This class decides whether a report is written now, stored or refused.
#pragma once
#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/endpoints/report_store.h"
#include "kernel/links/link_endpoint.h"

class SharedMemoryEndpoint : public HMXEndpoint, protected LinkEndpoint {
 public:
  bool enqueueReport(u32 connection, std::span<const PayloadPart> parts, u32 flags, u32 reason) override;
  bool writeHistory(u32 connection, std::span<const PayloadPart> parts) override;
  bool write_stored_report(u32 connection, std::span<const PayloadPart> parts, u32 flags) override;
  void send_stored_reports() override;
  void send_reports_to_reader() override;
  void setNotifyCoalescing(u16 count) override { set_records_per_doorbell(count); }
  void flushNotify() override { flush(); }
  void resume_reading() override { retry_reading(); }
  void setQueueSizes(const EndpointRingSizes& sizes) override;
  bool getStatistics(EndpointStatistics& out) const override {
    out = statistics_;
    return true;
  }

 protected:
  constexpr SharedMemoryEndpoint(const EndpointSetup& setup, const LinkConfig& config)
      : HMXEndpoint(setup, adapter_),
        LinkEndpoint(config, ring_format_for(setup.options),
                     setup.options & kTransientBuffer ? u32{KSQ_MC_TRANSIENT} : 0),
        adapter_(*this) {
    set_sizes(setup.sizes);
  }
  ~SharedMemoryEndpoint() = default;

  // Ring sizes are rounded up to a multiple of this, because the other side's memory is mapped in whole pages.
  virtual u64 ring_size_unit() const { return kPageSize; }

  bool write(u32 connection, std::span<const PayloadPart> parts,
             u32 flags);  // writes to the ring immediately
  bool store_report(ReportStore::Target target, u32 connection, std::span<const PayloadPart> parts,
                    u32 flags);
  // Returns whether reports are stored for the reader.
  bool has_stored_reports() const { return has_stored_reports_; }
  void replay();  // sends stored reports after the other side has started to read
  void release_ring_memory() override {
    handle_peer_restart();
    LinkEndpoint::release_ring_memory();
  }

  bool accepts_records() const override { return adapter_.has_space(); }
  void deliver(const RingRecord& record) override { adapter_.receive(record.interface, record.payload); }

 private:
  static constexpr RingFormat ring_format_for(u32 options) {
    const u8 unit = options & kFourByteRecordAlignment ? 4 : 64;
    return {.layout = options & kRecordHeaderEndsWithTag ? kHeaderEndsWithTag : kHeaderBeginsWithTag,
            .geometry = {unit, unit}};
  }
  constexpr void set_sizes(const EndpointRingSizes& sizes) {
    constexpr u32 kDefault = 16384;
    config.rings = {.history = has_option(kHasHistoryRing) ? sizes.history : 0,
                    .reads = sizes.receive ? sizes.receive : kDefault,
                    .writes = sizes.transmit ? sizes.transmit : kDefault};
    full_percent = sizes.percent ? sizes.percent : 50;
  }

  static constexpr u32 to_ring_flags(u32 flags) { return flags & kNotifyNow ? u32{kRingDoorbellNow} : 0; }
  bool write_stored_reports(ReportStore::Target target);

  enum class DeliveryRoute { into_ring, stored_for_reader, stored_for_history, into_history, refused };
  DeliveryRoute select_route(u32 flags) const;

  PacketAdapter adapter_;
  EndpointStatistics statistics_;
  bool has_logged_overflow_ = false;
  bool has_stored_reports_ = false;  // for the reader; protected by the endpoint's lock
};
