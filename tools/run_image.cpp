// run_image IMAGE [OPTIONS]: boots an image on the simulated chip and shows what it and its host say to each other,
// and its log. The result is 0 if the image is alive at the end. Several images run side by side.
#include <fstream>
#include <iostream>
#include <iterator>
#include <optional>

#include "host/machines.h"
#include "host/profiler.h"
#include "kernel/protocol/system_endpoints.h"
#include "tools/run_image/demonstration.h"
#include "tools/run_image/options.h"
#include "tools/run_image/recorder.h"
#include "tools/run_image/watch.h"

namespace {
// Log entries are shown as lines, and channels in the reports. Empty words are sent for their own sake.
bool is_routine(const host::Traffic& traffic, const host::Languages& languages) {
  if (traffic.word == 0) return true;
  const auto language = languages.find(traffic.endpoint);
  if (language != languages.end() && language->second.is_about_records) return true;
  if (traffic.endpoint == KSQ_EP_SYSLOG) return SyslogNotice{traffic.word}.type == kSyslogEntryReady;
  return traffic.endpoint == KSQ_EP_REPORT && traffic.word == kIoReportChannelAdded;
}

void show_conversation(host::Session& session, bool every_word) {
  session.mailbox.on_traffic = [&session, every_word](const host::Traffic& traffic) {
    if (!every_word && is_routine(traffic, session.languages)) return;
    std::cout << to_text(traffic, session.languages);
    if (every_word) std::cout << "  [" << std::hex << traffic.word << std::dec << ']';
    std::cout << '\n';
  };
  if (every_word)
    session.on_statement = [](const host::Statement& statement) { std::cout << to_text(statement) << '\n'; };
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

// As the host's driver found it in the memory that it had given the image.
void read_crash_log(const RunOptions& options) {
  std::ifstream file(options.crash_log_file, std::ios::binary);
  const std::string bytes{std::istreambuf_iterator<char>(file), {}};
  if (!file) throw std::runtime_error(options.crash_log_file + " cannot be read");
  const auto log = host::read_crash_log(std::as_bytes(std::span(bytes)));
  if (!log) throw std::runtime_error(options.crash_log_file + " holds no crash log");
  const host::Image image(options.images.front());
  if (log->uuid != image.uuid)
    std::cout
        << "this log is of another build of the image, or of another image: names and lines may be wrong\n";
  std::cout << to_text(*log, image.symbols);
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

void demonstrate(host::Machine& machine, const std::vector<Scene>& scenes, bool every_word) {
  std::cout << "\nwhat it does:\n";
  if (!every_word) machine.session.mailbox.on_traffic = {};
  for (const Scene& scene : scenes) scene.play(machine);
}

void run(const RunOptions& options) {
  const std::string& image = options.images.front();
  const auto scenes = Demonstration::find(image, options.only);
  const auto machine =
      host::make_machine(image, {.retention = !options.no_retention, .choices = options.choices});
  host::Session& session = machine->session;
  show_conversation(session, options.transcript);
  std::optional<Recorder> recorder;
  if (!options.save_folder.empty()) recorder.emplace(*machine, options.save_folder);
  session.start();
  std::optional<host::Profiler> profiler;
  const auto profile = [&] { profiler.emplace(machine->chip.core, session.image.symbols); };
  if (options.profile && scenes.empty()) profile();
  session.run_for(options.seconds * soc::kSecond);
  if (!answers(session))
    throw std::runtime_error("the image does not answer any more\n" +
                             machine->chip.core.inspector.describe());
  std::cout << "the image is alive" << (session.is_up() ? "" : ", but has not finished its greeting")
            << "; it has run " << machine->chip.core.busy() << " instructions\n";
  if (options.profile && !scenes.empty()) profile();
  if (!scenes.empty() && session.is_up()) demonstrate(*machine, scenes, options.transcript);
  if (options.crash_log) show_crash_log(session);
  if (options.reports) show_reports(session);
  if (options.events) show_events(session);
  if (recorder) recorder->finish();
  if (profiler) std::cout << profiler->table();
}
}  // namespace

int main(int count, char** arguments) try {
  const auto options = parse_options({arguments + 1, arguments + count});
  if (!options.crash_log_file.empty())
    read_crash_log(options);
  else
    options.images.size() > 1 ? run_watch(options) : run(options);
  return 0;
} catch (const std::exception& problem) {
  std::cout << std::flush;
  std::cerr << problem.what() << '\n';
  return 1;
}
