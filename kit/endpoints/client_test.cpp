// needs: kernel/scheduler kernel/threads
#include "kit/endpoints/client.h"

#include <gtest/gtest.h>

#include "kit/endpoints/endpoint.h"

// The sessions' code for shared memory is linked, but not used.
KSQ_status KSQ_mc_release(KSQ_mc_cookie, bool) { return KSQ_ST_OK; }
KSQ_status KSQ_mc_destroy(KSQ_mc_cookie) { return KSQ_ST_OK; }
u64 _ksq_mc_get_remote_address(KSQ_mc_cookie) { return 0; }
void _ksq_mc_transient_begin() {}
void _ksq_mc_transient_end() {}

void matchDrivers(ZLKService& service) { notify(ZLKServiceNotification::registered, service); }

namespace {
// The host disconnects and connects again while a client opens its first session, which therefore fails. In an image,
// the endpoint notifies the client on another thread.
class ReconnectedEndpoint : public ZLKEndpoint {
 public:
  ReconnectedEndpoint() : ZLKEndpoint(32) {}
  Ref<ZLKEndpointInterface> createInterface(Ref<ZLKDictionary>) override {
    if (++attempts == 1) registerService();
    return nullptr;
  }
  u32 attempts = 0;
};

TEST(EndpointClient, OpensItsSessionAgainAfterTheHostHasReconnected) {
  const auto endpoint = make<ReconnectedEndpoint>();
  ASSERT_TRUE(endpoint->init(nullptr));
  endpoint->setPropertyByName("name", make<ZLKString>("test-ep"));
  endpoint->registerService();
  const auto client = make<ZLKEndpointInterfaceClientBase>();
  const auto properties = ZLKDictionary::create();
  properties->setObject("endpoint-name", make<ZLKString>("test-ep"));
  ASSERT_TRUE(client->init(properties));
  client->start(nullptr);
  EXPECT_EQ(endpoint->attempts, 2u);
}
}  // namespace
