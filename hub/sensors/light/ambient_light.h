// Service "als": common part of the light sensors' drivers. The host that has sent the calibration is the primary
// client. All other clients have separate intervals, and get a reading when it is due. The chip is off while there are
// no clients.
#pragma once
#include <array>

#include "hub/framework/power/state_time.h"
#include "hub/framework/services/service.h"
#include "hub/sensors/light/lux_override.h"
#include "hub/sensors/light/protocol.h"
#include "hub/sensors/samples.h"

struct HMX_report;

class AmbientLight : public HMXService {
 public:
  // The following functions are implemented for each chip. Intervals are set in milliseconds and returned in
  // microseconds.
  virtual bool handleData() = 0;
  virtual u32 currentInterval() = 0;
  virtual IoStatus applyCalibration(Bytes record) = 0;
  virtual IoStatus enable(u32 on) = 0;
  virtual IoStatus setInterval(u32 interval) = 0;
  virtual void applyGain() = 0;
  virtual void wakeHint() = 0;  // called when the wearer may be about to look at the watch

  IoStatus init(RunLoop& main) override;
  void systemReady(RunLoop& main) override;
  IoStatus getProperty(u32 key, Writer& out, Client client) override;
  IoStatus setProperty(u32 key, Bytes data, Client client) override;
  bool matchesUsage(u32 page, u32 usage) override;

 protected:
  struct HostReadableWord {  // a word that the host can read at any time
    u16 value;
    bool has_changed;
  };

  ~AmbientLight() = default;

  void setDeviceInfo(u32 id, const char* vendor, const char* model, const char* version);
  void attach_host_readable_words(std::span<HostReadableWord> words) { host_readable_words_ = words; }
  void updatePowerAccounting(bool is_on) { _hmx_state_time_accumulate(power_log_, is_on); }
  void publish(u64 time, const HMX_light_sample& reading);

  IoStatus set_client_interval(Client client, u32 interval);  // an interval of 0 removes the client
  bool has_clients() const;
  bool is_primary_client(Client client) const { return client && client == primaryClient; }
  bool logs_all_samples() const { return logLevel >= 7; }

  Client primaryClient = nullptr;
  bool primaryActive = false;
  u8 rawMode = 0, gainControl = 0, apMode = 0;
  u32 logLevel = 0;
  LuxOverride override_;

 private:
  struct Listener {
    Client client = nullptr;
    bool is_registered = false;
    u32 interval = 0;
    u64 next_due = 0;
  };

  static bool should_deliver(HMXService& service, Client client);
  bool shouldDeliver(Client client);
  Listener* find(Client client);
  void set_primary_client(Client client);
  IoStatus select_highest_allowed_gain(u32 allowed);
  IoStatus set_word_for_host(u32 index, Bytes data);
  static void on_wake_hint(void* self, const HMX_report& report);

  struct {
    u32 id = 0;
    const char *vendor = "", *model = "", *version = "";
  } device_;
  std::array<Listener, 5> listeners_{};
  u64 last_report_ = 0;
  s32 gain_index_ = 0;
  u8 setting217_ = 0;
  std::span<HostReadableWord> host_readable_words_;
  RunLoopEventSource wake_hint_{};
  HMXStateTime power_log_{false};
};

// Logs details, if this is enabled for diagnosis.
#define ALS_LOG(...)         \
  if (!logs_all_samples()) { \
  } else                     \
    HMX_log(kLogDebug, __VA_ARGS__)
