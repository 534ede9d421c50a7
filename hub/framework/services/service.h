// Everything that the always-on processor does is a service: an object that others find by name, ask for properties, send
// commands to, and hear reports from. The host uses the same operations through an endpoint.
//
// Each service has a run loop, the main one unless it brings its own, and lives on it: whatever others want of it arrives
// there, whoever asks, and its events are served there. So its members need no lock. Two things run elsewhere:
//   - init, probe, start, systemReady and announce, on the main run loop, while the image starts.
//   - A callback that it registers for another service's reports, on the run loop that publishes them. It only copies
//     what it needs and signals an event source of its own, unless both live on the same one.
// Who waits for another service's answer goes on meanwhile with events and with what others ask, but with no other command
// of the host: its members may have changed after the call.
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

// What a service tells all others at once. The data is copied.
struct Notification {
  enum Kind : u32 {
    general = 1,  // for `handleNotification`, by its code
    sample_time = 2,
    motion = 4,
    audio_haptics = 7,
    register_snapshot = 8,
    controller_link = 10,
    lockup = 11,
  };
  enum Code : u64 { rate = 0, batch_period = 64 };  // of the general ones: hertz, microseconds

  template <typename T>
  T as() const {
    return Reader(data).read<T>();
  }

  Kind kind;
  u64 code = 0;  // or a value
  Bytes data = {};
  const ServiceRecord* source = nullptr;
};

// Whom to tell of the answer to written data, later and on the answering service's run loop.
struct WriteReply {
  void (*function)(void* context, u64 argument, Bytes answer, u32 flags);
  void* context;
  u64 argument = 0;
};

enum class EndpointEvent { attached, opened, power };
enum class HostPower : u32 { off = 0, on = 1, goes_to_sleep = 2, wakes = 3 };

// A part of a service that answers some of its properties and commands.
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

  // In this order while the image starts. A service that fails is left out, and so is one whose namesake has found a
  // better chip: the highest score stays.
  virtual IoStatus init(RunLoop& main);
  virtual IoStatus probe(u32& score);
  virtual IoStatus start(RunLoop& main);
  virtual void systemReady(RunLoop& main);  // all others can be found now
  virtual void announce();                  // to the host

  // Data and answers of the following are read and written in place.
  virtual IoStatus getProperty(u32 key, Writer& out, Client client);
  virtual IoStatus setProperty(u32 key, Bytes data, Client client);
  // The same from another service, which does not ask again if it comes at a bad time.
  virtual IoStatus take_wish(u32 key, Bytes data, Client client) { return setProperty(key, data, client); }
  virtual IoStatus getPropertyByName(std::string_view name, Writer& out, HMXServiceClient* client);
  virtual IoStatus setPropertyByName(std::string_view name, Bytes data, HMXServiceClient* client);
  virtual IoStatus getReportDescriptor(Writer& out);
  virtual IoStatus getReport(Bytes request, Writer& out);
  virtual IoStatus setReport(Bytes report, Writer& out);
  virtual IoStatus processCommand(u32 code, Bytes data, Writer& out);
  virtual IoStatus writeData(u32 selector, Bytes data, Client client, const WriteReply* reply);
  virtual bool matchesUsage(u32 page, u32 usage);

  // A host's process that reads from shared memory instead of the ring (client.h). It is gone after clientClose.
  virtual IoStatus clientOpen(HMXServiceClient& client);
  virtual IoStatus clientClose(HMXServiceClient& client);

  virtual void notify(const Notification& notification);
  virtual void handleNotification(const Notification& notification);  // the general ones

  virtual void endpointNotificationCallback(HMXEndpoint& endpoint, EndpointEvent event, HostPower power);
  virtual void endpointPowerChanged(HMXEndpoint& endpoint, bool on);  // whether the host reads
  virtual IoStatus setSuspended(bool on);

  // Calls one of the operations above and completes the command. A service that answers later, or that takes packets of
  // another processor, overrides this for the codes in question.
  virtual void handleMessage(HMX_command& command);

  RunLoop* run_loop = &HMX_main_runloop;  // one of its own is set in init
  ServiceRecord* record = nullptr;
  HMXEndpoint* endpoint = nullptr;  // to the host; null if it has none

 protected:
  ~HMXService() = default;

  HMXServiceClient* findClient(u64 id) const;

  List<HMXServiceExtension, HMXServiceExtension> extensions;  // they answer in this order
  List<HMXServiceClient, HMXServiceClient> clients;

 private:
  IoStatus answer(HMX_command& command);
  IoStatus open_client(Bytes request);
  IoStatus close_client(u64 id);
  IoStatus get_by_name(Reader request, Writer& out);
  IoStatus set_by_name(Reader request);
  template <typename Question>
  IoStatus ask_extensions(Question question) const;
};
