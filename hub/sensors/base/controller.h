// Manages the requests of a sensor's clients, and delivers reports to each client when they are due. Subclasses can
// filter, correct or add reports.
#pragma once
#include <algorithm>
#include <span>

#include "hub/sensors/base/report.h"
#include "hub/sensors/properties.h"

class FervonSensor;

// Returns the smaller of two values. A value of 0 means "not set" and is ignored.
constexpr u32 min_nonzero(u32 a, u32 b) { return a && b ? std::min(a, b) : a | b; }

struct SensorClient {
  enum Property : u32 {
    kActive = 1,
    kInterval = 2,
    kLatency = 3,
    kSecondaryInterval = 4,
    kMode = 5,
    kThreshold = 256,  // for the accelerometer's motion detection
    kMeasurementDuration = 257,
  };

  bool is_used() const { return identity; }
  bool is_streaming() const { return is_used() && interval; }
  // Returns how long samples may wait while the core sleeps. If the client has requested no latency, samples are
  // delivered as soon as the chip provides them.
  u32 max_latency() const {
    if (!is_streaming() || !is_active) return ~0u;
    return latency ? std::max(interval, latency) : 0;
  }
  void reschedule(u32 new_sensor_interval);  // adjusts `next_due` to a new interval of the sensor

  Client identity = nullptr;
  u64 next_due = 0;         // time of the next sample that the client should get
  u32 sensor_interval = 0;  // the sensor's interval when next_due was calculated
  u32 interval = 0, latency = 0, secondary_interval = 0;
  u32 threshold = 0, duration = 0;
  u32 wakeups = 0;  // number of times that the core was woken for samples of this client
  u8 mode = 0;
  bool is_active = true;
  // A process of the host with its own transport (hub/framework/services/client.h).
  bool is_host_process = false;
};

// These functions access a client's value by property number. An unknown property reads as 0 and is ignored when
// written.
u32 HMX_bus_param_get(const SensorClient& client, u32 property);
void HMX_bus_param_set(SensorClient& client, u32 property, u32 value);

class SensorController {
 public:
  enum Flag : u8 {
    kFilterSupported = 1 << 0,
    kFilterRunning = 1 << 1,
    kLimitsInterval = 1 << 2,
    kDeliversOnlyWhenDue = 1 << 3
  };

  constexpr SensorController(FervonSensor& sensor, std::span<SensorClient> clients,
                             u8 flags = kDeliversOnlyWhenDue)
      : sensor(sensor), clients(clients), flags(flags) {}

  virtual void init() {}
  virtual IoStatus setProperty(u32, Bytes) { return IoStatus::unsupported; }
  virtual IoStatus getProperty(u32, Writer&) { return IoStatus::unsupported; }

  // These functions return the combined requests of all clients; 0: none.
  virtual u32 secondaryInterval();
  virtual u32 requestedInterval();
  virtual u32 latency();
  // How long samples may wait in the chip; this depends on the client with the lowest latency.
  u32 max_latency() const;
  virtual void on_max_latency_changed() {}
  void count_wakeup();  // must be called when the core was woken for this sensor
  virtual void setModeRequest(u8 mode, Client client);
  virtual u32 modeRequest();
  // Returns the smallest value that is not 0 among the clients' requests.
  virtual u32 clientMinimum(u32 property, bool only_streaming) const;

  virtual void on_interval_changed(u32) {}  // called when the combined interval of all clients has changed
  virtual void sensorIntervalChanged(u32 interval);
  virtual void outputModeChanged(u32) {}

  virtual bool isDue(u64 time, bool force = false);
  // Returns true if no client needs this sample. No report is then created.
  virtual bool can_skip_sample(u64 /*time*/, const std::array<s32, 3>& /*values*/) { return false; }
  // Delivers a report to the clients that are due. If `flags` contains kWakeHost and at least one client is due, all
  // clients that have requested samples receive the report. With `force`, all clients receive it, even those that have
  // not requested samples.
  virtual void deliverReport(const SensorReport& report, bool force, u32 flags);

  // Sends a sample as several reports, which contain it in different forms. Every client that is due receives all of
  // them. `extra_data` is appended to the payload of each report.
  void send_to_clients(std::span<SensorReport> reports, bool force, u32 flags, Bytes extra_data = {});

  // These functions also accept a new client. They return false if there is no space for it.
  bool set(Client identity, u32 property, u32 value);
  bool request(Client identity,
               u32 interval);  // sets the interval and recalculates when samples are due
  void remove(Client identity);
  SensorClient* find(Client identity) const;                 // null for an unknown client
  u32 requested_value(Client identity, u32 property) const;  // 0 for an unknown client

  bool has_flag(Flag flag) const { return flags & flag; }
  void set(Flag flag, bool on) { flags = static_cast<u8>(on ? flags | flag : flags & ~flag); }

  FervonSensor& sensor;
  const std::span<SensorClient> clients;
  Client counted_client = nullptr;  // the host, whose samples are counted
  u32 count = 0;                    // number of samples that were delivered to `counted_client`
  bool host_sleeps = false;
  SensorTestMode test_mode = SensorTestMode::off;
  u8 flags;
  enum TestNoiseKind : u32 { kConstantNoise, kRandomNoise };
  static constexpr u32 kDefaultNoiseLevel = 32768;
  u32 noise_kind = kConstantNoise;       // only used by the noise test
  u32 noise_level = kDefaultNoiseLevel;  // the noise test can change it temporarily

 protected:
  ~SensorController() = default;

  u32 lowest_client_latency();

 private:
  u32 max_latency_of(const SensorClient& client) const;
  SensorClient& lowest_latency_client() const;
  SensorClient* find_or_add_client(Client identity);  // finds or creates the client's entry; null: no space
  static constexpr u64 kUnknownTime = ~0ull;

  // Returns all clients, without the unused entries at the end. There is always at least one entry, which may be free.
  std::span<SensorClient> ever_used_clients() const { return clients.first(ever_used_); }
  void add_noise(std::span<SensorReport> reports) const;
  bool needs_sample(const SensorClient& client, u64 time, bool force, u32 report_flags) const;

  u64 earliest_due_ = kUnknownTime;
  u32 ever_used_ = 1;
};

// A controller that selects mode 2 if no client requests a mode.
class ControllerWithDefaultMode : public SensorController {
 public:
  using SensorController::SensorController;
  u32 modeRequest() override {
    const u32 requested = SensorController::modeRequest();
    return requested ? requested : 2;
  }
};

// A controller with storage for its clients:
//
//   ControllerWithClientStorage<SensorController, 8> controller_{*this};
template <u32 count>
struct SensorClients {
  SensorClient records[count];
};
template <typename Controller, u32 count>
class ControllerWithClientStorage final : private SensorClients<count>, public Controller {
 public:
  template <typename... Arguments>
  constexpr explicit ControllerWithClientStorage(FervonSensor& sensor, Arguments... arguments)
      : Controller(sensor, std::span(this->records), arguments...) {}
};
