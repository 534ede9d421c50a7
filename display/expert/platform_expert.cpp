// The display's platform expert. Its start greets the host; all other services start when the host is there.
#include "kit/system/platform_expert.h"

#include "kernel/assert.h"
#include "kernel/host/management.h"
#include "kit/services/driver.h"

class PYXExpertZ7740 : public ZLKPlatformExpert {
  KIT_CLASS(PYXExpertZ7740, ZLKPlatformExpert);

 public:
  constexpr PYXExpertZ7740() = default;

  bool handleStart(ZLKService*) override {
    KSQ_require(KSQ_power_enable());
    KSQ_mgmt_wait_for_services();
    return true;
  }
};

namespace {
constinit PYXExpertZ7740 expert;

constexpr Property kProperties[] = {{"register_local_power", true},
                                    {"register_remote_power", true},
                                    {"power_enable", false},
                                    {"remote_power_msg_mask", 0x101},
                                    {"power_state_msg_mask", 0x121}};
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord pyx_expert_driver =
    static_service(expert, Node::platform_expert, "pyxexpert-service", Node::root, kProperties);
