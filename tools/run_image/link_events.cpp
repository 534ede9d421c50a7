#include "tools/run_image/link_events.h"

#include <iostream>
#include <map>

#include "host/display/av_session.h"
#include "host/text.h"

namespace {
// Describes the picture format of a link; returns an empty text for events without a picture format.
std::string describe_picture_format(const host::Property& event) {
  const host::Property* const link = event.find("Link");
  const host::Property* const timing = link ? (*link)["LinkData"].find("Timing") : nullptr;
  if (!timing) return "";
  const host::Property &across = (*timing)["HorizontalAttributes"], &down = (*timing)["VerticalAttributes"],
                       &colour = (*link)["LinkData"]["Color"];
  return host::print("%lu x %lu at %lu hertz, %lu bits of %s", across["Active"].number, down["Active"].number,
                     down["SyncRate"].number >> 16, colour["Depth"].number,
                     colour["PixelEncoding"].text.c_str());
}
}  // namespace

void show_link_events(host::DisplayMachine& machine) {
  constexpr struct {
    u32 endpoint;
    const char *session, *name;
  } kServices[] = {{36, "pyxav-controller-zorc", "controller"},
                   {39, "pyxav-device-zorc", "device"},
                   {40, "pyxav-service-zorc", "panel"}};
  std::multimap<u64, std::vector<std::string>> events;
  for (const auto& [endpoint, session, name] : kServices) {
    if (!machine.sessions(endpoint).is_connected()) machine.sessions(endpoint).connect();
    const host::Property log = host::AvSession(machine.sessions(endpoint), session).property("EventLog");
    for (const host::Property& event : log.members) {
      const host::Property& what = event["EventPayload"];
      const auto text = [&](const char* key) { return what.find(key) ? what[key].text : ""; };
      const std::string status = text("CommandStatus");
      events.emplace(
          event["EventTime"].number,
          std::vector<std::string>{name, event["EventClass"].text, text("Command") + text("Name"),
                                   status == "0x00000000" ? describe_picture_format(what) : status});
    }
  }
  host::TableRows rows;
  for (auto& [microseconds, row] : events) {
    row.insert(row.begin(), host::print("%.3f s", static_cast<double>(microseconds) / 1e6));
    rows.push_back(row);
  }
  std::cout << "what the services of its link remember:\n" << host::table(rows);
}
