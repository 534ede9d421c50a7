#include "display/registry/published_figures.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "display/link/link.h"
#include "display/protocol/registry_calls.h"

bool PublishedFigures::can_tell() const { return link_calls_allowed && !holds_changes(); }

void PublishedFigures::set(Figure figure) {
  forget(figure.name);
  figures_.push_back(figure);
  if (can_tell()) flush();
}

void PublishedFigures::remove(const char* name) {
  forget(name);
  if (link_calls_allowed) call_host(driver_calls::remove_figure, name);
}
void PublishedFigures::forget(const char* name) {
  std::erase_if(figures_, [name](const Figure& each) { return std::string_view(each.name) == name; });
}

void PublishedFigures::tell_all() {
  for (Figure& figure : figures_) figure.is_told = false;
  flush();
}

// Sends all changed values to the host. While the host handles one of them, it may call the firmware and thereby change
// others, so the search starts again after each value.
void PublishedFigures::flush() {
  while (can_tell()) {
    const auto next = std::ranges::find(figures_, false, &Figure::is_told);
    if (next == figures_.end()) return;
    next->is_told = true;
    const auto [name, value, is_boolean, is_told] = *next;
    if (is_boolean)
      call_host(driver_calls::set_boolean, name, value);
    else
      call_host(driver_calls::set_figure, name, value);
  }
}
