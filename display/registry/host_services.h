// The services of the host that the display lives on. Null: the host has none, which may change.
#pragma once
#include "display/registry/service_proxy.h"

class HostServices {
 public:
  static HostServices& instance();

  Ref<UPIOSvcProxy> getProviderService() const;
  Ref<UPIOSvcProxy> getProductService() const;
  Ref<UPIOSvcProxy> get_power_unit_service() const;
  Ref<UPIOSvcProxy> get_memory_service() const;  // what it keeps over a restart

  void connect();  // the host's driver is there, and hears what was written before

  const Ref<UPIOSvcProxy> provider, product, power_unit, framebuffer, memory;

 private:
  HostServices();
};

// A property of the display's provider or its product, which may be known here already. Empty: there is none.
std::vector<u8> read_provider_data(const char* name);
std::vector<u8> read_product_data(const char* name);
