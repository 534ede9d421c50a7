#include "sense/touch/device/device.h"
#include "sense/touch/device/kind.h"
#include "sense/touch/raw/device/configuration.h"
#include "sense/touch/raw/device/requests.h"
#include "sense/touch/raw/device/state.h"
#include "sense/touch/raw/link/counters.h"

namespace {
// Lists the properties for one of the tables that the host delivers for TouchModel: one property for each product,
// which is a cover material and a size of the glass.
#define FOR_EACH_GLASS_PRODUCT(type, name)                      \
  {hid_prop::property, type | 0xE000, name "-glass-sff"},       \
      {hid_prop::property, type | 0xF000, name "-glass-lff"},   \
      {hid_prop::property, type | 0xE800, name "-obrel-sff"}, { \
    hid_prop::property, type | 0xF800, name "-obrel-lff"        \
  }
constexpr hid_prop kProperties[] = {
    {hid_prop::property, 0x8000, "device-name"},       {hid_prop::property, 0x8001, "cal-MtCl"},
    {hid_prop::property, 0x8002, "cal-MtGP"},          {hid_prop::property, 0x8003, "cal-MtNP"},
    {hid_prop::property, 0x8004, "cal-MtDX"},          {hid_prop::property, 0x800C, "cal-CGMt"},
    FOR_EACH_GLASS_PRODUCT(5, "const-tulvo-k-matrix"), FOR_EACH_GLASS_PRODUCT(6, "const-tulvo-b-matrix"),
    FOR_EACH_GLASS_PRODUCT(7, "const-tulvo-h-matrix"), FOR_EACH_GLASS_PRODUCT(8, "const-tulvo-m-matrix"),
    FOR_EACH_GLASS_PRODUCT(9, "tulvo-drift-ratio"),    FOR_EACH_GLASS_PRODUCT(10, "tulvo-ssm-poly"),
    FOR_EACH_GLASS_PRODUCT(11, "tulvo-ssm-ext-poly"),  {hid_prop::report, 0xA7, "reset"},
    {hid_prop::value, kLinkSwitchPropertyId, "cs"},
};
static_assert(std::size(kProperties) == kMaxProperties);
}  // namespace

constinit const TouchThreadConfig kTouchThread;
constinit const hid_device kTouchDevice{
    .requests = {.rows = {}, .next = &kTouchRequests, .otherwise = forward_to_controller},
    .reports = kTouchReportDescriptor,
    .more = kProperties,
    .write_data = tulvo_cfg_set,
    .read_data = tulvo_cfg_get_product_size,
    .host_transfer = tulvo_cfg_set_dma,
    .set_value = tulvo_cmd_set_enable,
    .get_value = tulvo_cmd_get_enable,
    .trigger = tulvo_start};

std::span<SaturatingCounter> touch_statistics() {
  GlassStatistics& statistics = touch_state.images.statistics;
  return {&statistics.resets, sizeof statistics / sizeof(SaturatingCounter)};
}
static constinit SaturatingCounter tulvo_link_stats[18];
std::span<SaturatingCounter> link_statistics() { return tulvo_link_stats; }
