#include "display/av/base/event_log.h"

#include <cstdio>

#include "common/bytes.h"
#include "common/reader.h"
#include "display/av/base/dictionary.h"
#include "display/av/link/link_dictionary.h"
#include "display/platform/boot_args.h"
#include "kit/work/time.h"

// Records are also sent to the host, so they must not have gaps, which could contain arbitrary data.
struct PYXAVEventLog::CommandEvent {
  Header header{kCommand};
  u32 command;
  IoStatus status;
};
struct PYXAVEventLog::LinkEvent {
  Header header{kLinkCommand};
  u32 command;
  IoStatus status;
  LinkRecord link;
};
struct PYXAVEventLog::LinkWithSourceEvent {
  Header header{kLinkCommandWithSource};
  u32 command;
  IoStatus status;
  u8 source;
  u8 unused[7]{};
  LinkRecord link;
};
struct PYXAVEventLog::HotPlugEvent {
  Header header{kHotPlug};
  u8 state, is_suppressed;
  u8 unused[6]{};
};
struct PYXAVEventLog::ChildEvent {
  Header header;
  u32 unused[2]{};
  IoStatus status;
  char name[32]{};
  u32 unused_too = 0;
};
struct PYXAVEventLog::PowerEvent {
  Header header{kSetPower};
  u32 command = kAvSetPower;
  IoStatus status;
  u8 on;
  u8 unused[3]{};
  PowerReason reason;
};

PYXAVEventLog::PYXAVEventLog(const char* name) {
  commands_ = 0;
  for (const u32 command :
       {kAvStartLink, kAvDidStartLink, kAvWillStopLink, kAvStopLink, kAvStartInfoFrame, kAvStopInfoFrame,
        kAvSetPower, kAvSleepDisplayCommand, kAvWakeDisplayCommand, kAvRestartInterfaces})
    commands_ |= u64{1} << (command - 1);
  const auto read = [name](const char* format, auto& value) {
    char key[48];
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
    std::snprintf(key, sizeof key, format, name);
#pragma GCC diagnostic pop
    parse_boot_arg(key, &value, sizeof value);
  };
  read("av_%s_log_command_mask", commands_);
  read("av_%s_log_event_mask", events_);
  read("av_%s_log_size", capacity_);
}

template <typename Event>
void PYXAVEventLog::log(Event event) {
  if (!eventEnabled(event.header.kind)) return;
  event.header.size = sizeof event;
  event.header.time = pyx_time_now_us();
  auto record = ZLKData::withBytes(bytes_of(event));
  const LockGuard lock(lock_);
  if (capacity_ && log_->getCount() == capacity_) log_->removeObjectAtIndex(0);
  log_->setObject(std::move(record));
}

void PYXAVEventLog::logCommand(IoStatus status, u32 command) {
  if (commandEnabled(command)) log(CommandEvent{.command = command, .status = status});
}
void PYXAVEventLog::logLinkCommand(IoStatus status, u32 command, const LinkRecord& link) {
  if (commandEnabled(command)) log(LinkEvent{.command = command, .status = status, .link = link});
}
void PYXAVEventLog::logLinkCommandWithSource(IoStatus status, u32 command, const LinkRecord& link,
                                             u8 source) {
  if (commandEnabled(command))
    log(LinkWithSourceEvent{.command = command, .status = status, .source = source, .link = link});
}
void PYXAVEventLog::logAudioLinkCommand(IoStatus status, u32 command, const AudioLinkData& link, u8 source) {
  LinkRecord record{.kind = kAvAudio, .video = {}};
  record.audio = link;
  logLinkCommandWithSource(status, command, record, source);
}
void PYXAVEventLog::logVideoLinkCommand(IoStatus status, u32 command, const VideoLinkData& link, u8 source) {
  logLinkCommandWithSource(status, command, {.kind = kAvVideo, .video = link}, source);
}
void PYXAVEventLog::logSetPower(IoStatus status, bool on, PowerReason reason) {
  log(PowerEvent{.status = status, .on = on, .reason = reason});
}
void PYXAVEventLog::logHotPlug(u8 state, bool is_suppressed) {
  log(HotPlugEvent{.state = state, .is_suppressed = is_suppressed});
}
void PYXAVEventLog::log_child(EventClass kind, const ZLKObject& child, IoStatus status) {
  ChildEvent event{.header = {kind}, .status = status};
  std::snprintf(event.name, sizeof event.name, "%s", child.class_name());
  log(event);
}

void PYXAVEventLog::clear() {
  const auto nothing = ZLKArray::create();
  const LockGuard lock(lock_);
  log_ = nothing;
}
void PYXAVEventLog::setMaxCapacity(u32 capacity) {
  clear();
  capacity_ = capacity;
}

bool PYXAVEventLog::serialize(ZLKSerialize& output) {
  constexpr const char* kNames[] = {"Command",  "Link Command", nullptr,     "Link Command (with source)",
                                    nullptr,    "Hot Plug",     "Add Child", "Remove Child",
                                    "Set Power"};
  Ref<ZLKArray> events;
  {
    const LockGuard lock(lock_);
    events = ZLKArray::withArray(*log_);
  }
  const auto list = ZLKArray::create();
  for (const auto& object : *events) {
    const auto& event = static_cast<const ZLKData&>(*object);
    const auto header = Reader(event.bytes()).read<Header>();
    const auto entry = ZLKDictionary::create();
    entry->setObject("EventRaw", object);
    const char* const name = header.kind < std::size(kNames) ? kNames[header.kind] : nullptr;
    PYXAV::setDictionaryString(entry.get(), "EventClass", name ? name : "Unknown");
    PYXAV::setDictionaryNumber64(entry.get(), "EventTime", header.time);
    PYXAV::setDictionaryObject(entry.get(), "EventPayload", payload(event));
    list->setObject(entry);
  }
  return list->serialize(output);
}

Ref<ZLKDictionary> PYXAVEventLog::payload(const ZLKData& event) {
  const auto dictionary = ZLKDictionary::create();
  ZLKDictionary* const to = dictionary.get();
  const auto set_command = [&](u32 command, IoStatus status) {
    char text[16];
    std::snprintf(text, sizeof text, "0x%08x", static_cast<u32>(status));
    PYXAV::setDictionaryString(to, "Command", PYXAV::link_command_name(command));
    PYXAV::setDictionaryString(to, "CommandStatus", text);
  };
  Reader reader(event.bytes());
  switch (Reader(event.bytes()).read<Header>().kind) {
    case kCommand: {
      const auto command = reader.read<CommandEvent>();
      set_command(command.command, command.status);
      break;
    }
    case kLinkCommand: {
      const auto command = reader.read<LinkEvent>();
      set_command(command.command, command.status);
      dictionary->setObject("Link", PYXAV::linkDictionary(command.link));
      break;
    }
    case kLinkCommandWithSource: {
      const auto command = reader.read<LinkWithSourceEvent>();
      set_command(command.command, command.status);
      PYXAV::setDictionaryString(to, "Source", PYXAV::direction_name(command.source));
      dictionary->setObject("Link", PYXAV::linkDictionary(command.link));
      break;
    }
    case kHotPlug: {
      const auto plug = reader.read<HotPlugEvent>();
      PYXAV::setDictionaryNumber(to, "HPDState", plug.state);
      PYXAV::setDictionaryBoolean(to, "HPDSuppressed", plug.is_suppressed);
      break;
    }
    case kAddChild:
    case kRemoveChild: {
      const auto child = reader.read<ChildEvent>();
      PYXAV::setDictionaryString(to, "Name", child.name);
      PYXAV::setDictionaryNumber(to, "Status", static_cast<u32>(child.status));
      break;
    }
    case kSetPower: {
      const auto power = reader.read<PowerEvent>();
      set_command(power.command, power.status);
      PYXAV::setDictionaryBoolean(to, "Power", power.on);
      PYXAV::setDictionaryString(to, "Reason",
                                 power.reason == kCommanded ? "Commanded"
                                 : power.reason == kIdle    ? "Idle Power Off"
                                                            : "Unknown");
      break;
    }
    default: return nullptr;
  }
  return dictionary;
}
