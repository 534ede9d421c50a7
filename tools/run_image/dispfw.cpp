// Shows the display image's services and how the host uses them.
#include <iostream>
#include <map>
#include <set>

#include "host/display/machine.h"
#include "host/text.h"
#include "kit/system/commands.h"
#include "tools/run_image/automatic_brightness.h"
#include "tools/run_image/burn_in.h"
#include "tools/run_image/colours.h"
#include "tools/run_image/demonstration.h"
#include "tools/run_image/first_picture.h"
#include "tools/run_image/panel.h"
#include "tools/run_image/pictures.h"

namespace {
using host::print;

// The device-tree nodes of all endpoints. Sessions refer to an endpoint by its node, but the host numbers the endpoints
// from 32 on, in the order of their nodes.
using Endpoints = std::set<u64>;
void add_endpoints(const host::Property& service, Endpoints& nodes) {
  if (service["class"].text == "ZLKMailboxRemoteSharedMemoryEndpoint")
    nodes.insert(service["properties"]["VLKO,phandle"].number);
  if (const auto* const children = service.find("children"))
    for (const auto& child : children->members) add_endpoints(child, nodes);
}
std::string describe_value(const std::string& key, const host::Property& value, const Endpoints& endpoints) {
  const auto endpoint = endpoints.find(value.number);
  if (key != "endpoint" || endpoint == endpoints.end()) return to_text(value);
  return std::to_string(32 + std::distance(endpoints.begin(), endpoint));
}

void show(const host::Property& service, const std::string& indent, const Endpoints& endpoints,
          host::TableRows& rows) {
  constexpr std::size_t kMaxLength = 120;
  const auto& properties = service["properties"];
  std::string others;
  for (std::size_t i = 0; i < properties.members.size(); i += 2)
    if (const auto& key = properties.members[i].text; key != "name" && key != "VLKO,phandle" &&
                                                      key != "ZLKDiagnostics" && key != "score" &&
                                                      key != "category")
      others += key + " " + describe_value(key, properties.members[i + 1], endpoints) + "  ";
  if (others.size() > kMaxLength) others.replace(kMaxLength, others.npos, "...");
  rows.push_back({indent + properties["name"].text, service["class"].text, others});
  if (const auto* const children = service.find("children"))
    for (const auto& child : children->members) show(child, indent + "  ", endpoints, rows);
}

void add_service_names(const host::Property& service, std::map<u64, std::string>& names) {
  names[service["id"].number] = service["properties"]["name"].text;
  if (const auto* const children = service.find("children"))
    for (const auto& child : children->members) add_service_names(child, names);
}

// Boots the image with an option that logs each step of its start.
void show_boot_steps() {
  host::DisplayMachine machine;
  machine.session.image.patches().set('name', "pyx");
  machine.session.image.patches().set('bArg', "pyx-zlk-log=0x32");
  machine.session.boot();
  machine.session.run_for(20 * soc::kMillisecond);
  machine.system.connect();
  std::map<u64, std::string> names;
  add_service_names(machine.system["system"].get_object(kGetServices), names);
  host::TableRows rows;
  for (const host::LogLine& line : machine.session.syslog.lines)
    if (line.text.ends_with("] start"))
      rows.push_back({host::seconds(line.time),
                      names[std::stoull(line.text.substr(line.text.find(':') + 1), nullptr, 16)]});
  std::cout << "services as they start:\n" << host::table(rows);
}

void show_sessions(host::DisplayMachine& machine) {
  if (!machine.system.is_connected()) machine.system.connect();
  const auto& system = machine.system["system"];
  std::cout << "sessions on endpoint 32:\n";
  for (const auto& [interface, session] : machine.system.all())
    std::cout << print("  %u  %s  %s\n", interface, session.name.c_str(),
                       to_text(session.properties).c_str());

  machine.session.run_for(soc::kMillisecond);  // lets the display process the connection
  const soc::Time before = machine.chip.core.busy();
  const auto name = host::text_of(system.command(kGetNamedProperty, host::to_display_bytes("name")).data);
  std::cout << print("its service is called %s; the answer took %lu instructions\n", name.c_str(),
                     machine.chip.core.busy() - before);
}

void show_services(host::DisplayMachine& machine) {
  if (!machine.system.is_connected()) machine.system.connect();
  const auto& system = machine.system["system"];
  host::TableRows services;
  const host::Property root = system.get_object(kGetServices);
  Endpoints endpoints;
  add_endpoints(root, endpoints);
  show(root, "", endpoints, services);
  std::cout << "the services:\n" << host::table(services);

  host::TableRows classes;
  for (const auto& record : system.property("ZLKDiagnostics").members)
    if (record["totalAllocCount"].number)
      classes.push_back({record["name"].text, std::to_string(record["count"].number),
                         std::to_string(record["totalAllocCount"].number)});
  std::cout << "objects now and ever:\n" << host::table(classes);
}

const Demonstration demonstration({"dispfw"},
                                  {scene<show_boot_steps>("start"), scene<show_sessions>("sessions"),
                                   scene<show_services>("services"),
                                   scene<show_first_picture>("first-picture"),
                                   scene<show_pictures>("pictures"), scene<show_colours>("colours"),
                                   scene<show_burn_in>("burn-in"), scene<show_panel>("panel"),
                                   scene<show_automatic_brightness>("evening")});
}  // namespace
