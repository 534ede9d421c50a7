// The latest events of a link's service, for the host: commands with their status, changes of links, and child services
// that were added or removed.
//
// Boot arguments select the events: "av_device_log_size", "av_device_log_command_mask" (bit n - 1 for command n) and
// "av_device_log_event_mask" (one bit for each class).
#pragma once
#include "common/io_status.h"
#include "display/av/link/link_record.h"
#include "kernel/scheduler/lock.h"
#include "kit/services/service.h"

class PYXAVEventLog : public ZLKObject {
  KIT_CLASS(PYXAVEventLog, ZLKObject);

 public:
  enum EventClass : u32 {
    kCommand = 0,
    kLinkCommand = 1,
    kLinkCommandWithSource = 3,
    kHotPlug = 5,
    kAddChild = 6,
    kRemoveChild = 7,
    kSetPower = 8,
  };
  enum PowerReason : u32 { kCommanded = 0, kIdle = 1 };

  static Ref<PYXAVEventLog> create(const char* name) { return make<PYXAVEventLog>(name); }
  explicit PYXAVEventLog(const char* name);

  void logCommand(IoStatus status, u32 command);
  void logLinkCommand(IoStatus status, u32 command, const LinkRecord& link);
  void logLinkCommandWithSource(IoStatus status, u32 command, const LinkRecord& link, u8 source);
  void logAudioLinkCommand(IoStatus status, u32 command, const AudioLinkData& link, u8 source);
  void logVideoLinkCommand(IoStatus status, u32 command, const VideoLinkData& link, u8 source);
  void logSetPower(IoStatus status, bool on, PowerReason reason);
  void logHotPlug(u8 state, bool is_suppressed);
  void logAddChild(const ZLKObject& child, IoStatus status) { log_child(kAddChild, child, status); }
  void logRemoveChild(const ZLKObject& child, IoStatus status) { log_child(kRemoveChild, child, status); }

  void setMaxCapacity(u32 capacity);  // changes the capacity and clears the log; 0: unlimited
  void clear();
  void setCommandMask(u64 mask) { commands_ = mask; }
  u64 getCommandMask() const { return commands_; }
  void setEventMask(u64 mask) { events_ = mask; }
  u64 getEventMask() const { return events_; }
  bool commandEnabled(u32 command) const { return command && commands_ >> (command - 1) & 1; }
  bool eventEnabled(u32 kind) const { return events_ >> kind & 1; }

  bool serialize(ZLKSerialize& output) override;

 private:
  struct Header {
    u32 kind;
    u32 size;  // size of the record, including this header
    u64 time;  // time of the event in microseconds
  };
  struct CommandEvent;
  struct LinkEvent;
  struct LinkWithSourceEvent;
  struct HotPlugEvent;
  struct ChildEvent;
  struct PowerEvent;

  template <typename Event>
  void log(Event event);
  void log_child(EventClass kind, const ZLKObject& child, IoStatus status);
  static Ref<ZLKDictionary> payload(const ZLKData& event);

  u32 capacity_ = 32;
  u64 commands_, events_ = ~u64{0};
  _ksq_lock lock_;
  Ref<ZLKArray> log_ = ZLKArray::create();  // the recorded events; protected by `lock_`
};
