#include "display/registry/host_services.h"

#include "display/library/log.h"
#include "display/link/link.h"
#include "display/protocol/registry_calls.h"
#include "display/registry/config.h"

HostServices::HostServices()
    : provider(make<UPIOSvcProxy>(kProviderServiceCode)),
      product(make<UPIOSvcProxy>(kProductServiceCode)),
      power_unit(make<UPIOSvcProxy>(kPowerUnitServiceCode)),
      framebuffer(make<UPIOSvcProxy>(kFramebufferServiceCode)),
      memory(make<UPIOSvcProxy>(kMemoryServiceCode)) {}

HostServices& HostServices::instance() {
  static HostServices services;
  return services;
}

namespace {
template <typename Query>
bool is_available(Query has_service) {
  return !link_calls_allowed || call_host(has_service);
}
}  // namespace

Ref<UPIOSvcProxy> HostServices::getProviderService() const {
  return is_available(driver_calls::has_provider_service) ? provider : nullptr;
}
Ref<UPIOSvcProxy> HostServices::getProductService() const {
  return is_available(driver_calls::has_product_service) ? product : nullptr;
}
Ref<UPIOSvcProxy> HostServices::get_power_unit_service() const {
  return is_available(driver_calls::has_power_unit_service) ? power_unit : nullptr;
}
Ref<UPIOSvcProxy> HostServices::get_memory_service() const {
  return is_available(driver_calls::has_memory_service) ? memory : nullptr;
}

std::optional<s32> read_temperature(const UPIOSvcProxy& power_unit) {
  const auto hundredths = power_unit.read(UPIOSvcProxy::kU64, "Temperature");
  return hundredths ? std::optional(static_cast<s32>(*hundredths << 16) / 100) : std::nullopt;
}

namespace {
std::vector<u8> read_data(const char* name, Ref<UPIOSvcProxy> (HostServices::*find_service)() const) {
  std::vector<u8> data = read_config_data(name);
  if (!data.empty()) return data;
  const auto service = (HostServices::instance().*find_service)();
  return service ? service->get_property(name) : data;
}
}  // namespace

std::vector<u8> read_host_display_property(const char* name) {
  return read_data(name, &HostServices::getProviderService);
}
std::vector<u8> read_host_product_property(const char* name) {
  return read_data(name, &HostServices::getProductService);
}

void HostServices::connect() {
  const auto replay_values = [](const char* name, const Ref<UPIOSvcProxy>& service, auto has_service) {
    if (is_available(has_service) && service)
      service->replay();
    else
      log_error("GXV: Could not find %s service\n", name);
  };
  replay_values("Provider", provider, driver_calls::has_provider_service);
  replay_values("Product", product, driver_calls::has_product_service);
  replay_values("PMU", power_unit, driver_calls::has_power_unit_service);
  replay_values("GXV", framebuffer, driver_calls::has_framebuffer_service);
  replay_values("Backlight", nullptr, driver_calls::has_backlight_service);
  replay_values("nvram", memory, driver_calls::has_memory_service);
}
