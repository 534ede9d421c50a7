// Knows what the clients of a sensor want and hands them its reports: to each client when it is due. Whoever derives from
// it filters, corrects or adds reports on the way.
#pragma once
#include <algorithm>
#include <span>

#include "hub/sensors/base/report.h"
#include "hub/sensors/properties.h"

class FervonSensor;

// Of two wishes, of which 0 is none.
constexpr u32 smallest_but_0(u32 a, u32 b) { return a && b ? std::min(a, b) : a | b; }

struct SensorClient {
  enum Property : u32 {
    kActive = 1,
    kInterval = 2,
    kLatency = 3,
    kSecondaryInterval = 4,
    kMode = 5,
    kThreshold = 256,  // of an accelerometer's motion
    kDuration = 257,
  };

  bool is_used() const { return identity; }
  bool is_streaming() const { return is_used() && interval; }
  // How long its samples may wait while the core sleeps. Who says nothing wants them as soon as the chip hands them out.
  u32 patience() const {
    if (!is_streaming() || !is_active) return ~0u;
    return latency ? std::max(interval, latency) : 0;
  }
  void follow(u32 new_sensor_interval);  // samples come at other times now

  Client identity = nullptr;
  u64 next_due = 0;         // time of the first sample that it wants
  u32 sensor_interval = 0;  // when that was decided
  u32 interval = 0, latency = 0, secondary_interval = 0;
  u32 threshold = 0, duration = 0;
  u32 wakeups = 0;  // of the core, for its samples
  u8 mode = 0;
  bool is_active = true;
};

// By the number of the property. One that there isn't is 0 and ignored.
u32 HMX_bus_param_get(const SensorClient& client, u32 property);
void HMX_bus_param_set(SensorClient& client, u32 property, u32 value);

class SensorController {
 public:
  enum Flag : u8 {
    kFilters = 1 << 0,
    kIsFiltering = 1 << 1,
    kCapsInterval = 1 << 2,
    kWaitsUntilDue = 1 << 3
  };

  constexpr SensorController(FervonSensor& sensor, std::span<SensorClient> clients, u8 flags = kWaitsUntilDue)
      : sensor(sensor), clients(clients), flags(flags) {}

  virtual void init() {}
  virtual IoStatus setProperty(u32, Bytes) { return IoStatus::unsupported; }
  virtual IoStatus getProperty(u32, Writer&) { return IoStatus::unsupported; }

  // What the clients want together. 0: nothing.
  virtual u32 secondaryInterval();
  virtual u32 requestedInterval();
  virtual u32 latency();
  u32 patience() const;  // of the least patient client
  virtual void patience_changed() {}
  void note_wakeup();  // the core was woken for it
  virtual void setModeRequest(u8 mode, Client client);
  virtual u32 modeRequest();
  virtual u32 clientMinimum(u32 property, bool only_streaming) const;  // the smallest but 0

  virtual void interval_chosen(u32) {}  // what the clients want together is this now
  virtual void sensorIntervalChanged(u32 interval);
  virtual void outputModeChanged(u32) {}

  virtual bool isDue(u64 time, bool force = false);
  // True: nobody gets this sample, and it needs no report.
  virtual bool passes_by(u64 /*time*/, const std::array<s32, 3>& /*values*/) { return false; }
  // Forced reports go to everybody. The flags are those of reports; kWakeHost also passes by who is not due.
  virtual void deliverReport(const SensorReport& report, bool force, u32 flags);

  // The same report in different forms, to whoever is due for the first. `more` comes behind its payload.
  void send_to_clients(std::span<SensorReport> reports, bool force, u32 flags, Bytes more = {});

  // They take a new client, too. False: there is no room for it.
  bool set(Client identity, u32 property, u32 value);
  bool request(Client identity,
               u32 interval);  // the same for the interval; its samples are due at other times now
  void remove(Client identity);
  SensorClient* find(Client identity) const;            // null: a stranger
  u32 request_of(Client identity, u32 property) const;  // 0 for a stranger

  bool has(Flag flag) const { return flags & flag; }
  void set(Flag flag, bool on) { flags = static_cast<u8>(on ? flags | flag : flags & ~flag); }

  FervonSensor& sensor;
  const std::span<SensorClient> clients;
  Client counted_client = nullptr;  // the host
  u32 count = 0;                    // of deliveries to it
  bool host_sleeps = false;
  SensorTestMode test_mode = SensorTestMode::off;
  u8 flags;
  enum NoiseKind : u32 { kSteadyNoise, kRandomNoise };
  static constexpr u32 kUsualNoiseLevel = 32768;
  u32 noise_kind = kSteadyNoise;       // only used by the noise test
  u32 noise_level = kUsualNoiseLevel;  // the noise test may change it until it ends

 protected:
  ~SensorController() = default;

  u32 latency_of_clients();

 private:
  u32 patience_of(const SensorClient& client) const;
  SensorClient& least_patient() const;
  SensorClient* claim(Client identity);  // also a new one; null if there is no room
  static constexpr u64 kUnknown = ~0ull;

  // Without the records at the end that nobody has needed yet. There is always one, which may be free.
  std::span<SensorClient> known_clients() const { return clients.first(ever_used_); }
  void add_noise(std::span<SensorReport> reports) const;
  bool takes(const SensorClient& client, u64 time, bool force, u32 report_flags) const;

  u64 earliest_due_ = kUnknown;
  u32 ever_used_ = 1;
};

// For chips whose mode 2 is the usual one.
class DefaultModeController : public SensorController {
 public:
  using SensorController::SensorController;
  u32 modeRequest() override {
    const u32 requested = SensorController::modeRequest();
    return requested ? requested : 2;
  }
};

// With room for its clients:
//
//   ControllerFor<SensorController, 8> controller_{*this};
template <u32 count>
struct SensorClients {
  SensorClient records[count];
};
template <typename Controller, u32 count>
class ControllerFor final : private SensorClients<count>, public Controller {
 public:
  template <typename... Arguments>
  constexpr explicit ControllerFor(FervonSensor& sensor, Arguments... arguments)
      : Controller(sensor, std::span(this->records), arguments...) {}
};
