// Provides the host's services that the display uses. The functions return null while the host does not have them.
#pragma once
#include "display/registry/service_proxy.h"

class HostServices {
 public:
  static HostServices& instance();

  Ref<UPIOSvcProxy> getProviderService() const;
  Ref<UPIOSvcProxy> getProductService() const;
  Ref<UPIOSvcProxy> get_power_unit_service() const;
  Ref<UPIOSvcProxy> get_memory_service() const;  // this service keeps its values across restarts

  void connect();  // called when the host's driver has started; sends it the values that were written before

  const Ref<UPIOSvcProxy> provider, product, power_unit, framebuffer, memory;

 private:
  HostServices();
};

// These functions return a property of the display's provider, or of the provider's product; empty if there is none.
// Properties may already be stored in this image.
std::vector<u8> read_provider_data(const char* name);
std::vector<u8> read_product_data(const char* name);
