// The objects that host messages are addressed to. Everything here runs on the thread "main".
#pragma once
#include "dmashim/protocol.h"
#include "dmashim/ring.h"

class HostEndpoint {
 public:
  constexpr explicit HostEndpoint(u32 number) : index(number) {}

  virtual void dump() {}          // into the crash dump
  virtual void service() {}       // in each pass of the loop while active, before a message is taken
  virtual void post_service() {}  // and after it
  virtual void handle_message(HostMessage message);  // here: only remembers it

  const u32 index;
  bool active = false;
  HostEndpoint* next = nullptr;
  HostEndpoint** link = nullptr;  // the pointer that leads here
  History<u64, 16> log;           // messages of both directions

 protected:
  ~HostEndpoint() = default;  // endpoints are never destroyed
};

class EndpointList {
 public:
  void append(HostEndpoint* endpoint);
  void remove(HostEndpoint* endpoint);
  HostEndpoint* first() const { return first_; }

 private:
  HostEndpoint* first_ = nullptr;
  HostEndpoint** end_ = &first_;
};
extern EndpointList active_endpoints, inactive_endpoints;

// Puts a new endpoint on the inactive list and into the table.
void register_endpoint(HostEndpoint* endpoint);
HostEndpoint& endpoint_at(u32 index);  // the default endpoint where there is no other

void ep_log_message(HostEndpoint* endpoint, HostMessage message);
bool ep_send_message(HostEndpoint* endpoint, HostMessage message);
void ep_reply(HostEndpoint* endpoint, HostMessage request, u32 code, u32 value = 0);
void ep_reply_error(HostEndpoint* endpoint, HostMessage request, u32 code, u32 value = 0);
void ep_activate(HostEndpoint* endpoint);
void ep_deactivate(HostEndpoint* endpoint);
void ep_print_message_log(const HostEndpoint* endpoint);
void ep_dump_all();

// "SPI2_RX"; "Unknown" for a number without a device.
class EndpointName {
 public:
  explicit EndpointName(u32 index);
  operator const char*() const { return text_; }

 private:
  char text_[16];
};
