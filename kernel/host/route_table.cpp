#include "kernel/host/route_table.h"

#include <algorithm>
#include <bit>
#include <span>

#include "kernel/crash.h"

EndpointRoute* _ksq_mbi_routes[kMaxMailboxRoutes];

namespace {
constexpr u32 kCrashSectionFlags = 0x300;

u32 first_free_route() {
  return static_cast<u32>(std::ranges::find(_ksq_mbi_routes, nullptr) - _ksq_mbi_routes);
}
void* route_section_context(u32 index) { return reinterpret_cast<void*>(u64{index}); }
}  // namespace

KSQ_status _ksq_mbi_route_create(u32* index, const KSQ_endpoint_record* table, KSQ_dev_handle* outbox,
                                 KSQ_dev_handle* inbox) {
  if (!index || !table || !outbox || !inbox) return KSQ_ST_INVALID;
  const u32 number = *index == KSQ_ANY_ROUTE ? first_free_route() : *index;
  if (number >= kMaxMailboxRoutes) return KSQ_ST_NO_MEMORY;
  if (_ksq_mbi_routes[number]) return KSQ_ST_IN_USE;

  EndpointRoute* route;
  KSQ_status status = _ksq_mbi_build_route(&route, table, outbox, inbox);
  if (status != KSQ_ST_OK) return status;
  _ksq_mbi_routes[number] = route;
  status = KSQ_crashlog_register_handler(kCrashMailbox, kCrashSectionFlags, _ksq_mbi_crashlog_handler,
                                         route_section_context(number));
  if (status != KSQ_ST_OK) {
    _ksq_mbi_route_destroy(number);
    return status;
  }
  *index = number;
  return KSQ_ST_OK;
}

void _ksq_mbi_route_destroy(u32 index) {
  EndpointRoute* route;
  if (_ksq_mbi_find_route(index, route) != KSQ_ST_OK) return;
  _ksq_crashlog_unregister_handler(kCrashMailbox, kCrashSectionFlags, _ksq_mbi_crashlog_handler,
                                   route_section_context(index));
  if (route->up) _ksq_mbi_disable_route(*route);
  _ksq_mbi_routes[index] = nullptr;
  _ksq_mbi_free_route(route);
}

KSQ_status _ksq_mbi_route_set_enabled(u32 index, bool on) {
  EndpointRoute* route;
  const KSQ_status status = _ksq_mbi_find_route(index, route);
  if (status != KSQ_ST_OK) return status;
  if (on) return _ksq_mbi_enable_route(*route);
  _ksq_mbi_disable_route(*route);
  return KSQ_ST_OK;
}

KSQ_status _ksq_mbi_route_set_started(u32 index, bool started) {
  EndpointRoute* route;
  const KSQ_status status = _ksq_mbi_find_route(index, route);
  if (status != KSQ_ST_OK) return status;
  const Endpoint* const first = route->find(0);
  for (Endpoint& endpoint : std::span(route->endpoints, route->endpoint_count))
    if (&endpoint != first) endpoint.set_started(started);
  return KSQ_ST_OK;
}

KSQ_status KSQ_mbi_log_create(u32 index, u32 entries) {
  EndpointRoute* route;
  const KSQ_status status = _ksq_mbi_find_route(index, route);
  if (status != KSQ_ST_OK) return status;
  if (entries == 0) return KSQ_ST_INVALID;
  if (route->log) return KSQ_ST_IN_USE;
  route->log = _ksq_mbi_log_allocate(entries);
  return route->log ? KSQ_ST_OK : KSQ_ST_NO_MEMORY;
}

u32 _ksq_mbi_route_map_words(u32 index) {
  EndpointRoute* route;
  return _ksq_mbi_find_route(index, route) == KSQ_ST_OK ? route->highest / 32 + 1 : 0;
}

u32 _ksq_mbi_route_map_word(u32 index, u32 word) {
  EndpointRoute* route;
  if (_ksq_mbi_find_route(index, route) != KSQ_ST_OK) return 0;
  u32 map = 0;
  for (u32 bit = 0; bit < 32; ++bit)
    if (route->find(32 * word + bit)) map |= 1u << bit;
  return map;
}

void _ksq_mbi_route_start_mapped(u32 index, u32 word, u32 map) {
  EndpointRoute* route;
  if (_ksq_mbi_find_route(index, route) != KSQ_ST_OK) return;
  for (; map; map &= map - 1)
    if (Endpoint* const endpoint = route->find(32 * word + std::countr_zero(map))) endpoint->started = true;
}

void _ksq_mbi_route_wake_senders(u32 index) {
  EndpointRoute* route;
  if (_ksq_mbi_find_route(index, route) != KSQ_ST_OK) return;
  for (u32 i = 0; i < route->endpoint_count; ++i)
    if (route->endpoints[i].started) route->endpoints[i].notify_start();
}

KSQ_dev_handle* _ksq_mbi_route_inbox(u32 index) {
  EndpointRoute* route;
  return _ksq_mbi_find_route(index, route) == KSQ_ST_OK ? route->inbox : nullptr;
}
