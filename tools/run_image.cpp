// run_image IMAGE [OPTIONS]: boots an image on the simulated chip and shows what it and its host say to each other,
// and its log. The result is 0 if the image is alive at the end.
#include <iostream>
#include <optional>

#include "host/machines.h"
#include "host/profiler.h"
#include "kernel/protocol/system_endpoints.h"
#include "tools/run_image/demonstration.h"
#include "tools/run_image/options.h"

namespace {
// Log entries are shown as lines, and channels in the reports. Empty words are sent for their own sake.
bool is_routine(const host::Traffic& traffic) {
  if (traffic.word == 0) return true;
  if (traffic.endpoint == KSQ_EP_SYSLOG) return SyslogNotice{traffic.word}.type == kSyslogEntryReady;
  return traffic.endpoint == KSQ_EP_REPORT && traffic.word == kIoReportChannelAdded;
}

void show_conversation(host::Session& session, bool every_word) {
  session.mailbox.on_traffic = [&session, every_word](const host::Traffic& traffic) {
    if (!every_word && is_routine(traffic)) return;
    std::cout << to_text(traffic, session.languages);
    if (every_word) std::cout << "  [" << std::hex << traffic.word << std::dec << ']';
    std::cout << '\n';
  };
  session.syslog.on_line = [](const host::LogLine& line) { std::cout << to_text(line) << '\n'; };
}

// An image may wait for ever without having stopped.
bool answers(host::Session& session) {
  if (!session.management.is_up()) return true;  // it speaks another language, or not yet
  constexpr u32 kQuestion = 1;
  session.management.echo(kQuestion);
  return session.run_until([&] { return session.management.echoed() == kQuestion; });
}

void show_crash_log(host::Session& session) {
  const auto* const log = session.request_crash_log();
  std::cout << (log ? to_text(*log, session.image.symbols, session.languages)
                    : "this image writes no crash log for its host\n");
}

void show_reports(host::Session& session) {
  std::cout << (session.refresh_reports() ? to_text(session.io_reports.channels())
                                          : "this image gives its host no reports\n");
}

void show_events(host::Session& session) {
  bool has_events = false;
  session.kdebug.on_event = [&](const KdebugEvent& event) {
    std::cout << host::to_text(event) << '\n';
    has_events = true;
  };
  session.kdebug.query();
  session.run_for(soc::kMillisecond);
  session.kdebug.fetch();
  session.run_for(soc::kMillisecond);
  session.kdebug.on_event = {};
  if (!has_events) std::cout << "this image keeps no debug events of its own\n";
}

void demonstrate(host::Machine& machine, Demonstration::Play play) {
  std::cout << "\nwhat it does:\n";
  machine.session.mailbox.on_traffic = {};
  play(machine);
}

void run(const RunOptions& options) {
  const auto machine =
      host::make_machine(options.image, {.retention = !options.no_retention, .choices = options.choices});
  host::Session& session = machine->session;
  show_conversation(session, options.transcript);
  session.start();
  session.run_for(options.seconds * soc::kSecond);
  if (!answers(session))
    throw std::runtime_error("the image does not answer any more\n" +
                             machine->chip.core.inspector.describe());
  std::cout << "the image is alive" << (session.is_up() ? "" : ", but has not finished its greeting")
            << "; it has run " << machine->chip.core.busy() << " instructions\n";
  std::optional<host::Profiler> profiler;
  if (options.profile) profiler.emplace(machine->chip.core, session.image.symbols);
  const auto demonstration = Demonstration::find(options.image);
  if (demonstration && session.is_up()) demonstrate(*machine, demonstration);
  if (options.crash_log) show_crash_log(session);
  if (options.reports) show_reports(session);
  if (options.events) show_events(session);
  if (profiler) std::cout << profiler->table();
}
}  // namespace

int main(int count, char** arguments) try {
  const auto options = parse_options({arguments + 1, arguments + count});
  options ? run(*options) : show_usage();
  return 0;
} catch (const std::exception& problem) {
  std::cout << std::flush;
  std::cerr << problem.what() << '\n';
  return 1;
}
