// The host's driver of the neural engine's controller. It communicates over scratch registers until the firmware
// has set up its channels in shared memory; then it provides memory, collects log texts and sends commands.
//
//   host::NeuralMachine machine;
//   machine.session.boot();
//   const InterfaceVersion version{3, 0, 0, 0};
//   const auto answer = machine.host.send_command(CVRB_CMD_PROGRAM_INTERFACE_VERSION_CHECK, version);
//   answer.acknowledgement, answer.record.major ...
#pragma once
#include <map>

#include "host/session.h"
#include "neural/protocol/buffers.h"
#include "neural/protocol/commands.h"
#include "neural/protocol/program.h"
#include "neural/protocol/ring.h"
#include "neural/protocol/texts.h"
#include "soc/neural/platform.h"

namespace host {

template <typename Record>
struct CommandAnswer {
  Acknowledgement acknowledgement;
  Record record;
};

class NeuralHost {
 public:
  // In transcripts, each scratch register and each channel appears as an endpoint. These are the first numbers of both
  // kinds.
  static constexpr u32 kFirstScratchEndpoint = 0x100, kFirstChannelEndpoint = 0x200;

  NeuralHost(Session& session, soc::NeuralPlatform& platform);

  // The parameters that the firmware receives. They may change until it starts.
  std::vector<u32> arguments = std::vector<u32>(49);
  u64 extra_heap_size = 8 << 20;
  u64 physical_base = 0;
  u64 boot_record = 0;  // address of the boot record; 0: the host allocates it anywhere
  // Alignment of allocated buffers, which are then packed into one range. 0: each buffer gets whole pages.
  u64 packing = 0;

  bool is_up() const { return stage_ == running; }
  bool is_asleep() const { return stage_ == asleep; }  // also true after a shutdown
  void wake();                                         // starts the core again
  std::span<const ChannelRow> channels() const { return channels_; }
  u64 channel_table() const { return channel_table_; }

  std::string texts;                  // the firmware's log output
  std::map<u64, Buffer> allocations;  // memory that the firmware has requested, by address
  u64 allocatable_bytes = ~u64{0};    // how many more bytes the firmware may request

  std::vector<ProgramEvent> events;                   // results of program calls
  std::function<void(const ProgramEvent&)> on_event;  // optional; called at once for each event
  std::vector<DebugEvent> debug_events;
  std::vector<ResetNotification> resets;
  std::vector<TracePoint> trace_points;
  std::map<std::string, std::vector<std::byte>> files;  // files that the firmware may read and write, by name

  // Sends a command and waits for the reply.
  template <typename Record = EmptyRecord>
  CommandAnswer<Record> send_command(u16 id, const Record& record = {}) {
    constexpr u64 kSize = sizeof(CommandHeader) + (std::is_empty_v<Record> ? 0 : sizeof(Record));
    const Buffer buffer = allocate(kSize);
    buffer.at<CommandHeader>().id = id;
    if constexpr (!std::is_empty_v<Record>) buffer.at<Record>(sizeof(CommandHeader)) = record;
    exchange({buffer.address, kSize, kSize});
    CommandAnswer<Record> answer{Acknowledgement{buffer.at<CommandHeader>().acknowledgement}, record};
    if constexpr (!std::is_empty_v<Record>) answer.record = buffer.at<Record>(sizeof(CommandHeader));
    release(buffer);
    return answer;
  }
  // Sends many commands without pausing between them, and ignores the contents of the replies.
  template <typename Record>
  void send_commands(u16 id, std::span<const Record> records) {
    std::vector<Buffer> buffers;
    for (const Record& record : records) {
      buffers.push_back(allocate(sizeof(CommandHeader) + sizeof record));
      buffers.back().at<CommandHeader>().id = id;
      buffers.back().at<Record>(sizeof(CommandHeader)) = record;
    }
    exchange_all(buffers);
    for (; !buffers.empty(); buffers.pop_back()) release(buffers.back());
  }
  // Send any message, even an invalid one: exchange() sends a command, send_debug_request() a request of the debugger
  // (debugger.h).
  Message exchange(const Message& command) { return exchange(kCommandChannel, command); }
  Message send_debug_request(const Message& question) { return exchange(kDebugChannel, question); }

  // Lend buffers to the firmware's pools. The firmware returns them in messages that hold one or several buffers.
  void provide_buffer(u32 pool, const Buffer& plane, u32 tag);
  void provide_buffers(const BufferMessage& buffers);
  struct ReturnedBuffers {
    u64 argument;
    BufferMessage message;
  };
  std::vector<ReturnedBuffers> returned_buffers;

  // While on, the host does not return the firmware's event messages, so that the firmware runs out of them and has to
  // wait. The host also leaves messages about returned buffers unread.
  void set_event_reading_suspended(bool on);

 private:
  enum BootStage { waiting_for_firmware, boot_record_sent, start_command_sent, running, asleep };

  void on_register_written(u32 index, u32 value);
  void answer();
  void send_boot_record();
  void read_channels();
  void write_register(ScratchRegister index, u32 value);

  Buffer allocate(u64 size);
  void release(const Buffer& buffer);
  u64 header_of(const Message& message) const;
  std::optional<Message> read_reply(ChannelIndex channel);
  Message exchange(ChannelIndex channel, const Message& question);
  void exchange_all(std::span<const Buffer> commands);
  void send(ChannelIndex channel, const Message& message, u64 word);
  void read_log_texts();
  void read_events();
  void read_buffers();
  void handle_event(const Buffer& message);
  void release_received_messages();
  void serve_file(FileCall& call);
  void serve_memory_request();
  u64 allocate_for_firmware(u64 size);
  void set_channel_descriptions();

  Session& session_;
  soc::NeuralPlatform& platform_;
  BootStage stage_ = waiting_for_firmware;
  u64 channel_count_ = 0, channel_table_ = 0;
  std::span<ChannelRow> channels_;
  std::vector<Ring> rings_;
  std::vector<std::string> lines_;
  std::vector<Message> unreturned_messages_;  // messages that the host has not returned yet
  bool is_event_reading_suspended_ = false;
  Buffer packed_;  // memory for all buffers that are allocated while `packing` is set
  u64 next_ = 0;   // offset of the free part of packed_
};

}  // namespace host
