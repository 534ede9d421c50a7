#include "display/registry/host_services.h"

#include "display/library/log.h"
#include "display/link/link.h"
#include "display/protocol/registry_calls.h"
#include "display/registry/config.h"

HostServices::HostServices()
    : provider(make<UPIOSvcProxy>(kProviderService)),
      product(make<UPIOSvcProxy>(kProductService)),
      power_unit(make<UPIOSvcProxy>(kPowerUnitService)),
      framebuffer(make<UPIOSvcProxy>(kFramebufferService)),
      memory(make<UPIOSvcProxy>(kMemoryService)) {}

HostServices& HostServices::instance() {
  static HostServices services;
  return services;
}

namespace {
template <typename Question>
bool is_there(Question question) {
  return !link_calls_allowed || call_host(question);
}
}  // namespace

Ref<UPIOSvcProxy> HostServices::getProviderService() const {
  return is_there(driver_calls::has_provider_service) ? provider : nullptr;
}
Ref<UPIOSvcProxy> HostServices::getProductService() const {
  return is_there(driver_calls::has_product_service) ? product : nullptr;
}
Ref<UPIOSvcProxy> HostServices::get_power_unit_service() const {
  return is_there(driver_calls::has_power_unit_service) ? power_unit : nullptr;
}
Ref<UPIOSvcProxy> HostServices::get_memory_service() const {
  return is_there(driver_calls::has_memory_service) ? memory : nullptr;
}

namespace {
std::vector<u8> read_data(const char* name, Ref<UPIOSvcProxy> (HostServices::*find_service)() const) {
  std::vector<u8> data = read_config_data(name);
  if (!data.empty()) return data;
  const auto service = (HostServices::instance().*find_service)();
  return service ? service->get_property(name) : data;
}
}  // namespace

std::vector<u8> read_provider_data(const char* name) {
  return read_data(name, &HostServices::getProviderService);
}
std::vector<u8> read_product_data(const char* name) {
  return read_data(name, &HostServices::getProductService);
}

void HostServices::connect() {
  const auto greet = [](const char* name, const Ref<UPIOSvcProxy>& service, auto question) {
    if (is_there(question) && service)
      service->replay();
    else
      log_error("GXV: Could not find %s service\n", name);
  };
  greet("Provider", provider, driver_calls::has_provider_service);
  greet("Product", product, driver_calls::has_product_service);
  greet("PMU", power_unit, driver_calls::has_power_unit_service);
  greet("GXV", framebuffer, driver_calls::has_framebuffer_service);
  greet("Backlight", nullptr, driver_calls::has_backlight_service);
  greet("nvram", memory, driver_calls::has_memory_service);
}
