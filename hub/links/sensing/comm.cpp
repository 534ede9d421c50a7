// Service "cvl_comm": lets the sensing coprocessor switch on and off the DMA controller that it shares with the hub.
#include <algorithm>
#include <array>

#include "hub/framework/endpoints/table.h"
#include "hub/framework/log.h"
#include "hub/framework/power/power_state_manager.h"
#include "hub/framework/services/table.h"
#include "hub/links/sensing/protocol.h"

namespace {
class CVLComm final : public HMXService {
 public:
  IoStatus init(RunLoop& main) override {
    run_loop = &HMX_sensing_runloop;
    return HMXService::init(main);
  }

  IoStatus getProperty(u32 key, Writer& out, Client) override {
    const auto reply = [&](const auto& value) {
      return out.write(value) ? IoStatus::ok : HMX_failure(IoStatus::error);
    };
    switch (key) {
      case kMaxLatency: return reply(longest_latency_);
      case kDmaStatistics: return reply(read_statistics());
      case kDmaHistory: return reply(history_);
      default: return IoStatus::error;
    }
  }

  IoStatus setProperty(u32 key, Bytes data, Client) override {
    if (data.empty()) return HMX_failure(IoStatus::error);
    if (key != kDmaPowerOn && key != kDmaPowerOff) return IoStatus::error;
    const bool on = key == kDmaPowerOn;
    HMX_log(kLogDebug, "TEST COMMAND: Turning %s GP DMA for CVL at time %llu: ", on ? "On" : "Off",
            static_cast<unsigned long long>(HMX_get_time()));
    if (!on && !test_votes_) return HMX_failure(IoStatus::bad_argument);
    if (on)
      ++test_votes_;
    else
      --test_votes_;
    return dma_power.setClientActive(PowerStateManager::sensing, on);
  }

  IoStatus processCommand(u32 code, Bytes data, Writer& out) override {
    if (code != kEnableDmaCommandCode) return HMXService::processCommand(code, data, out);
    if (data.size() != sizeof(DmaEnableRequest)) return IoStatus::bad_argument;
    auto request = Reader(data).read<DmaEnableRequest>();
    const IoStatus status = dma_power.setClientActive(PowerStateManager::sensing, request.on);
    const u64 now = HMX_get_time();
    request.unused = now;
    // The sensing coprocessor's clock may be slightly ahead of this processor's clock.
    const u64 latency = now - std::min(request.time, now);
    history_[next_++ % history_.size()] = {request.on, latency, now};
    longest_latency_ = std::max(longest_latency_, latency);
    out.write(request);
    return status;
  }

  // Cancels the requests of a sensing coprocessor that has restarted, because they no longer apply.
  void endpointPowerChanged(HMXEndpoint&, bool on) override {
    while (!on && dma_power.clientCount(PowerStateManager::sensing) > test_votes_)
      ignore(dma_power.setClientActive(PowerStateManager::sensing, false));
  }

 private:
  enum Property : u32 {
    kMaxLatency = 214,
    kDmaStatistics = 215,
    kDmaHistory = 216,
    kDmaPowerOn = 217,  // this property and the next one are for tests
    kDmaPowerOff = 219,
  };

  static DmaStatistics read_statistics() {
    const auto [on, off] = dma_power.durations();
    const DmaStatistics statistics{.last_on = on,
                                   .last_off = off,
                                   .users = dma_power.count(),
                                   .sensing = dma_power.clientCount(PowerStateManager::sensing),
                                   .audio = dma_power.clientCount(PowerStateManager::audio),
                                   .uart = dma_power.clientCount(PowerStateManager::uart)};
    HMX_log(kLogDebug, "=====DMA Power State Stats DUMP=====");
    HMX_log(kLogDebug, "data->lastOnDuration:%llu", static_cast<unsigned long long>(on));
    HMX_log(kLogDebug, "data->lastOffDuration:%llu", static_cast<unsigned long long>(off));
    HMX_log(kLogDebug, "data->refCountNet:%hhu", statistics.users);
    HMX_log(kLogDebug, "data->refCountCVL:%hhu", statistics.sensing);
    HMX_log(kLogDebug, "data->refCountUART:%hhu", statistics.uart);
    HMX_log(kLogDebug, "data->refCountAUDIO:%hhu", statistics.audio);
    return statistics;
  }

  std::array<DmaPowerChange, 8> history_{};
  u32 next_ = 0;
  // Number of requests by the host's tests that keep the DMA on; all others are from the sensing coprocessor.
  u32 test_votes_ = 0;
  u64 longest_latency_ = 0;
};

constinit CVLComm comm;
}  // namespace

SERVICE(sensing_comm, comm);
