// Sends power events of the services to the host. While no client of the host is connected, events are stored in a
// cache of "cache-size" bytes; without a cache they are dropped.
//
//   power_log->post(event);  // a dictionary, from any thread
#pragma once
#include "kit/endpoints/client.h"
#include "kit/work/event_source.h"

constexpr u32 kPowerLogConnectionChanged = 0x4000'4010;  // a message between services
// Argument of kPowerLogConnectionChanged; `space_available`: the link was full and has space for events again.
enum class PowerLogConnectionChange : u64 { connected = 0, disconnected = 1, space_available = 2 };

// Sends the events to the host.
class ZLKPowerLogClientInterface : public ZLKEndpointInterfaceClientBase {
  KIT_CLASS(ZLKPowerLogClientInterface, ZLKEndpointInterfaceClientBase);

 public:
  virtual IoStatus postEvent(Bytes event) = 0;
};

class ZLKPowerLogService : public ZLKService {
  KIT_CLASS(ZLKPowerLogService, ZLKService);

 public:
  constexpr ZLKPowerLogService() = default;

  bool start(ZLKService* provider) override;
  void message(u32 type, u64 argument, ZLKService& sender) override;
  void post(Ref<ZLKDictionary> event);

 private:
  IoStatus log(ZLKDictionary& event);
  IoStatus deliver(Bytes event);
  void flush();
  bool write_debug_state(ZLKSerialize& output) const;

  Ref<ZLKAsyncEventSource> posted_;
  // Protected by the workloop
  bool is_connected_ = false;
  u32 cache_size_ = 0;
  std::vector<std::byte> cache_;  // events, each preceded by its length
  u64 events_ = 0, deliveries_ = 0;
};
