#include "display/registry/published_figures.h"

#include <string_view>
#include <utility>

#include "display/link/link.h"
#include "display/protocol/registry_calls.h"

void PublishedFigures::set(const Figure& figure) {
  const auto& [name, value, is_boolean] = figure;
  if (!link_calls_allowed || holds_changes()) {
    forget(name);
    return waiting_.push_back(figure);
  }
  if (is_boolean)
    call_host(driver_calls::set_boolean, name, value);
  else
    call_host(driver_calls::set_figure, name, value);
}

void PublishedFigures::remove(const char* name) {
  forget(name);
  if (link_calls_allowed) call_host(driver_calls::remove_figure, name);
}
void PublishedFigures::forget(const char* name) {
  std::erase_if(waiting_, [name](const Figure& each) { return std::string_view(each.name) == name; });
}

void PublishedFigures::flush() {
  for (const Figure& figure : std::exchange(waiting_, {})) set(figure);
}
