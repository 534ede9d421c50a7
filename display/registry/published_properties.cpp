#include "display/registry/published_properties.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "display/link/link.h"
#include "display/protocol/registry_calls.h"

bool PublishedProperties::can_publish() const { return link_calls_allowed && !holds_changes(); }

void PublishedProperties::set(Entry entry) {
  erase_entry(entry.name);
  entries_.push_back(entry);
  if (can_publish()) flush();
}

void PublishedProperties::remove(const char* name) {
  erase_entry(name);
  if (link_calls_allowed) call_host(driver_calls::remove_number, name);
}
void PublishedProperties::erase_entry(const char* name) {
  std::erase_if(entries_, [name](const Entry& each) { return std::string_view(each.name) == name; });
}

void PublishedProperties::publish_all() {
  for (Entry& entry : entries_) entry.is_sent = false;
  flush();
}

// Sends all changed values to the host. While the host handles one of them, it may call the firmware and thereby change
// others, so the search starts again after each value.
void PublishedProperties::flush() {
  while (can_publish()) {
    const auto next = std::ranges::find(entries_, false, &Entry::is_sent);
    if (next == entries_.end()) return;
    next->is_sent = true;
    const auto [name, value, is_boolean, is_sent] = *next;
    if (is_boolean)
      call_host(driver_calls::set_boolean, name, value);
    else
      call_host(driver_calls::set_number, name, value);
  }
}
