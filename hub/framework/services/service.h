// Every function of the always-on processor is a service: an object that other services find by name. It has
// properties, accepts commands and publishes reports. The host uses the same operations through an endpoint.
//
// Each service has a run loop: the main run loop, unless the service creates its own. All requests and events are
// handled there, so the service's members need no lock. There are two exceptions:
//   - init, probe, start, systemReady and announce run on the main run loop during the start of the image.
//   - A callback for another service's reports runs on the publisher's run loop. Unless both services use the same run
//     loop, the callback should only copy what it needs and signal an event source.
// While a service waits for the answer of another service, it continues to handle events and requests of other
// services, but no other command of the host. Its members may have changed after such a call.
#pragma once
#include <string_view>

#include "common/link/packet.h"
#include "common/list.h"
#include "common/reader.h"
#include "common/writer.h"
#include "hub/framework/run_loops/run_loop.h"
#include "hub/framework/services/command.h"

class HMXEndpoint;
class HMXServiceClient;
struct ServiceRecord;

// A message to all services. The data is copied.
struct Notification {
  enum Kind : u32 {
    general = 1,  // passed to `handleNotification`, identified by `code`
    sample_time = 2,
    motion = 4,
    audio_haptics = 7,
    take_register_snapshot = 8,
    controller_link = 10,
    lockup = 11,
  };
  // Codes of general notifications. Their data is a u32: the rate in hertz, or the period in microseconds.
  enum Code : u64 { rate = 0, batch_period = 64 };

  template <typename T>
  T as() const {
    return Reader(data).read<T>();
  }

  Kind kind;
  u64 code = 0;  // identifies a general notification; other kinds may contain a value here
  Bytes data = {};
  const ServiceRecord* source = nullptr;
};

// Callback for the answer to HMX_service_write_data_with_reply(). It is called when the answer is available, on the run
// loop of the service that answers.
struct WriteReply {
  void (*function)(void* context, u64 argument, Bytes answer, u32 flags);
  void* context;
  u64 argument = 0;
};

enum class EndpointEvent { attached, opened, power };
enum class HostPowerState : u32 { off = 0, on = 1, going_to_sleep = 2, waking = 3 };

// A part of a service that handles some of its properties and commands.
class HMXServiceExtension : public Link<HMXServiceExtension> {
 public:
  virtual IoStatus init(RunLoop&) { return IoStatus::ok; }
  virtual IoStatus processCommand(u32, Bytes, Writer&) { return IoStatus::unsupported; }
  virtual IoStatus getProperty(u32, Writer&, Client) { return IoStatus::unsupported; }
  virtual IoStatus setProperty(u32, Bytes, Client) { return IoStatus::unsupported; }
  virtual IoStatus getPropertyByName(std::string_view, Writer&, HMXServiceClient*) {
    return IoStatus::unsupported;
  }
  virtual IoStatus setPropertyByName(std::string_view, Bytes, HMXServiceClient*) {
    return IoStatus::unsupported;
  }

 protected:
  ~HMXServiceExtension() = default;
};

class HMXService {
 public:
  constexpr HMXService() = default;
  HMXService(const HMXService&) = delete;

  // These functions are called in this order during the start of the image. A service that fails is not used. If
  // several services have the same name, the one with the highest score is started.
  virtual IoStatus init(RunLoop& main);
  virtual IoStatus probe(u32& score);
  virtual IoStatus start(RunLoop& main);
  virtual void systemReady(RunLoop& main);  // called when all other services are available
  virtual void announce();                  // announces the service to the host

  // The following functions handle requests. `data` is only valid during the call. The answer is written to `out`.
  virtual IoStatus getProperty(u32 key, Writer& out, Client client);
  virtual IoStatus setProperty(u32 key, Bytes data, Client client);
  // Sets a property at the request of another service. That service does not repeat a refused request, so sensors
  // override this function and store requests while they are suspended.
  virtual IoStatus request_property(u32 key, Bytes data, Client client) {
    return setProperty(key, data, client);
  }
  virtual IoStatus getPropertyByName(std::string_view name, Writer& out, HMXServiceClient* client);
  virtual IoStatus setPropertyByName(std::string_view name, Bytes data, HMXServiceClient* client);
  virtual IoStatus getReportDescriptor(Writer& out);
  virtual IoStatus getReport(Bytes request, Writer& out);
  virtual IoStatus setReport(Bytes report, Writer& out);
  virtual IoStatus processCommand(u32 code, Bytes data, Writer& out);
  virtual IoStatus writeData(u32 selector, Bytes data, Client client, const WriteReply* reply);
  virtual bool matchesUsage(u32 page, u32 usage);

  // `client` is a process of the host that reads this service's data from shared memory instead of receiving reports
  // (client.h). The client object is destroyed after clientClose().
  virtual IoStatus clientOpen(HMXServiceClient& client);
  virtual IoStatus clientClose(HMXServiceClient& client);

  virtual void notify(const Notification& notification);
  // Only gets notifications of the kind `general`.
  virtual void handleNotification(const Notification& notification);

  virtual void endpointNotificationCallback(HMXEndpoint& endpoint, EndpointEvent event, HostPowerState power);
  virtual void endpointPowerChanged(HMXEndpoint& endpoint, bool on);  // `on`: whether the host is awake
  virtual IoStatus setSuspended(bool on);

  // Handles a command by calling one of the functions above, and completes it. Override this function for commands that
  // are answered later, or for packets of another processor.
  virtual void handleMessage(HMX_command& command);

  RunLoop* run_loop = &HMX_main_runloop;  // a service with its own run loop sets this in init()
  ServiceRecord* record = nullptr;
  HMXEndpoint* endpoint = nullptr;  // the endpoint to the host; null if the service has none

 protected:
  ~HMXService() = default;

  HMXServiceClient* findClient(u64 id) const;

  // Objects that handle requests in place of the service. Each request is offered to them in the order of this list,
  // until one of them supports it.
  List<HMXServiceExtension, HMXServiceExtension> extensions;
  List<HMXServiceClient, HMXServiceClient> clients;

 private:
  IoStatus answer(HMX_command& command);
  IoStatus open_client(Bytes request);
  IoStatus close_client(u64 id);
  IoStatus get_property_by_name(Reader request, Writer& out);
  IoStatus set_property_by_name(Reader request);
  template <typename ServiceCall>
  IoStatus call_extensions(ServiceCall call) const;
};
