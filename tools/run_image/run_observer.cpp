#include "tools/run_image/run_observer.h"

#include <iostream>

#include "kernel/protocol/system_endpoints.h"

namespace {
// Returns whether a message need not be shown. Log entries are printed as lines of their own, and report channels
// appear among the reports. Words with the value 0 carry no information.
bool is_routine(const host::MailboxTransfer& traffic, const host::ProtocolDescriptions& protocols) {
  if (traffic.word == 0) return true;
  const auto protocol = protocols.find(traffic.endpoint);
  if (protocol != protocols.end() && protocol->second.announces_records) return true;
  if (traffic.endpoint == KSQ_EP_SYSLOG) return SyslogNotification{traffic.word}.type == kSyslogEntryReady;
  return traffic.endpoint == KSQ_EP_REPORT && traffic.word == kIoReportChannelAddedMessage;
}
}  // namespace

RunObserver::RunObserver(host::Machine& machine, const RunOptions& options, const std::string& name)
    : session_(machine.session), options_(options), prefix_(name.empty() ? "" : name + ": ") {
  show_messages();
  if (!options.save_folder.empty())
    recorder_.emplace(machine, std::filesystem::path(options.save_folder) / name);
  if (options.profile) profiler_.emplace(machine.chip.core, session_.image.symbols);
  if (options.events)
    session_.management.on_up = [this, others = std::move(session_.management.on_up)] {
      if (others) others();
      session_.kdebug.start();
    };
}

// Shows the image's log and its messages to and from the host. Routine messages are only shown if the options request
// the transcript. If several images run, this applies to all messages.
void RunObserver::show_messages() {
  if (options_.transcript || !is_one_of_several_machines())
    session_.mailbox.on_traffic = [this](const host::MailboxTransfer& traffic) {
      if (!options_.transcript && is_routine(traffic, session_.protocols)) return;
      std::cout << prefix_ << to_text(traffic, session_.protocols);
      if (options_.transcript) std::cout << "  [" << std::hex << traffic.word << std::dec << ']';
      std::cout << '\n';
    };
  if (options_.transcript)
    session_.on_statement = [this](const host::TranscriptEntry& statement) {
      std::cout << prefix_ << to_text(statement) << '\n';
    };
  session_.syslog.on_line = [this](const host::LogLine& line) {
    std::cout << prefix_ << to_text(line) << '\n';
  };
}

void RunObserver::prepare_for_scenes() {
  if (!options_.transcript) session_.mailbox.on_traffic = {};
  if (!options_.transcript && is_one_of_several_machines()) session_.syslog.on_line = {};
  if (profiler_) profiler_->reset();
}

void RunObserver::show_requested_output() {
  // Read now, because the following requests to the image cause additional work.
  const std::string profile = profiler_ ? profiler_->table() : "";
  const bool requests_data = options_.crash_log || options_.reports || options_.events || recorder_;
  const bool answers = requests_data && is_firmware_responsive();
  if (is_one_of_several_machines() && (requests_data || profiler_)) std::cout << '\n' << prefix_ << '\n';
  if (options_.crash_log && answers) show_crash_log();
  if (options_.reports) show_reports(answers);
  if (options_.events) show_events(answers);
  if (recorder_) recorder_->finish(answers);
  std::cout << profile;
}

bool RunObserver::is_firmware_responsive() {
  try {
    return responds_to_echo(session_);
  } catch (const std::exception&) {  // the image has stopped; run_with_observers() already has this error
    return false;
  }
}

void RunObserver::show_crash_log() {
  const auto* const log = session_.request_crash_log();
  std::cout << (log ? to_text(*log, session_.image.symbols, session_.protocols)
                    : "the image has not answered the request for a crash log\n");
}

void RunObserver::show_reports(bool answers) {
  const bool is_fresh = answers && session_.refresh_reports();
  const auto channels = session_.io_reports.channels();
  if (channels.empty())
    std::cout << "the host has received no reports\n";
  else
    std::cout << (is_fresh ? "" : "as the image has last reported:\n") << to_text(channels);
}

void RunObserver::show_events(bool answers) {
  if (answers) {
    session_.kdebug.request_new_events();
    session_.run_for(soc::kMillisecond);
  } else {
    session_.kdebug.read_remaining_events();
  }
  for (const KdebugEvent& event : session_.kdebug.events) std::cout << host::to_text(event) << '\n';
  if (session_.kdebug.events.empty()) std::cout << "this image has recorded no debug events\n";
}

// Returns whether the image answers, since an image can also hang without having crashed.
bool responds_to_echo(host::Session& session) {
  constexpr u32 kQuestion = 1;
  session.run_for(soc::kMicrosecond);            // throws if the image has stopped
  if (!session.management.is_up()) return true;  // cannot be checked: another protocol, or not ready yet
  session.management.echo(kQuestion);
  return session.run_until([&] { return session.management.last_echo() == kQuestion; });
}

void run_with_observers(std::deque<RunObserver>& observers, const std::function<void()>& play) {
  std::exception_ptr first_problem;
  const auto attempt = [&](const auto& step) {
    try {
      step();
    } catch (...) {
      if (!first_problem) first_problem = std::current_exception();
    }
  };
  attempt(play);
  for (RunObserver& observer : observers) attempt([&] { observer.show_requested_output(); });
  if (first_problem) std::rethrow_exception(first_problem);
}
