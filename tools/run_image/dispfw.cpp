// The host asks the display image for its services.
#include <iostream>

#include "host/display/machine.h"
#include "host/text.h"
#include "kit/system/commands.h"
#include "tools/run_image/demonstration.h"

namespace {
using host::print;

void show(const host::Property& service, const std::string& indent, host::Rows& rows) {
  const auto& properties = service["properties"];
  std::string others;
  for (std::size_t i = 0; i < properties.members.size(); i += 2)
    if (const auto& key = properties.members[i].text; key != "name" && key != "VLKO,phandle" &&
                                                      key != "ZLKDiagnostics" && key != "score" &&
                                                      key != "category")
      others += key + " " + to_text(properties.members[i + 1]) + "  ";
  rows.push_back({indent + properties["name"].text, service["class"].text, others});
  if (const auto* const children = service.find("children"))
    for (const auto& child : children->members) show(child, indent + "  ", rows);
}

const Demonstration demonstration("dispfw", [](host::Machine& any) {
  auto& machine = dynamic_cast<host::DisplayMachine&>(any);
  machine.system.connect();
  const auto& system = machine.system["system"];
  std::cout << "sessions on endpoint 32:\n";
  for (const auto& [interface, session] : machine.system.all())
    std::cout << print("  %u  %s  %s\n", interface, session.name.c_str(),
                       to_text(session.properties).c_str());

  machine.session.run_for(soc::kMillisecond);  // all that comes of the connection
  const soc::Time before = machine.chip.core.busy();
  const auto name = host::text_of(system.command(kGetProperty, host::display_bytes("name")).data);
  std::cout << print("its service is called %s; the answer took %lu instructions\n", name.c_str(),
                     machine.chip.core.busy() - before);

  host::Rows services;
  show(system.ask(kGetServices), "", services);
  std::cout << "the services:\n" << host::table(services);

  host::Rows classes;
  for (const auto& record : system.property("ZLKDiagnostics").members)
    if (record["totalAllocCount"].number)
      classes.push_back({record["name"].text, std::to_string(record["count"].number),
                         std::to_string(record["totalAllocCount"].number)});
  std::cout << "objects now and ever:\n" << host::table(classes);
});
}  // namespace
