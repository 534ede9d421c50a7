// The services of the host that the display uses. The functions return null if the host does not have them at the
// moment.
#pragma once
#include "display/registry/service_proxy.h"

class HostServices {
 public:
  static HostServices& instance();

  Ref<UPIOSvcProxy> getProviderService() const;
  Ref<UPIOSvcProxy> getProductService() const;
  Ref<UPIOSvcProxy> get_power_unit_service() const;
  Ref<UPIOSvcProxy> get_memory_service() const;  // keeps values across restarts

  void connect();  // called when the host's driver has started; sends it the values that were written before

  const Ref<UPIOSvcProxy> provider, product, power_unit, framebuffer, memory;

 private:
  HostServices();
};

// Return a property of the display's provider or its product, which may already be stored here. Empty if there is none.
std::vector<u8> read_provider_data(const char* name);
std::vector<u8> read_product_data(const char* name);
