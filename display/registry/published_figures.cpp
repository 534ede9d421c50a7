#include "display/registry/published_figures.h"

#include <utility>

#include "display/link/link.h"
#include "display/protocol/registry_calls.h"

void PublishedFigures::set(const char* name, u32 value) {
  if (link_calls_allowed)
    call_host(driver_calls::set_figure, name, value);
  else
    waiting_.push_back({name, value});
}

void PublishedFigures::flush() {
  for (const auto& [name, value] : std::exchange(waiting_, {})) set(name, value);
}
