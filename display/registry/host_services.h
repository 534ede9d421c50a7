// Provides access to those services of the host that the display uses. The functions return null while the host does
// not have a service.
#pragma once
#include "display/registry/service_proxy.h"

class HostServices {
 public:
  static HostServices& instance();

  Ref<UPIOSvcProxy> getProviderService() const;
  Ref<UPIOSvcProxy> getProductService() const;
  Ref<UPIOSvcProxy> get_power_unit_service() const;
  Ref<UPIOSvcProxy> get_memory_service() const;  // returns the service for the host's non-volatile memory

  void connect();  // called when the host's driver has started; sends the values that were written before

  const Ref<UPIOSvcProxy> provider, product, power_unit, framebuffer, memory;

 private:
  HostServices();
};

// Returns the temperature that the host's power unit has measured, in degrees (16.16).
std::optional<s32> read_temperature(const UPIOSvcProxy& power_unit);

// Return a property of the host's service for the display hardware, or of the service for product data. The result is
// empty if there is no such property. Some properties are already stored in this image.
std::vector<u8> read_host_display_property(const char* name);
std::vector<u8> read_host_product_property(const char* name);
