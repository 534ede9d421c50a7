// The host's driver of the neural engine's controller: greets it over scratch registers until it has laid out its
// channels in our memory, lends it memory, keeps its texts and sends it commands.
//
//   host::NeuralMachine machine;
//   machine.session.boot();
//   const auto answer = machine.host.ask(CVRB_CMD_PROGRAM_INTERFACE_VERSION_CHECK, InterfaceVersion{3, 0, 0, 0});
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
  // The transcript has the words of both sides as if each register and each channel were an endpoint, from these on.
  static constexpr u32 kScratchEndpoint = 0x100, kChannelEndpoint = 0x200;

  NeuralHost(Session& session, soc::NeuralPlatform& platform);

  // What the firmware is given; may change until it starts.
  std::vector<u32> arguments = std::vector<u32>(49);
  u64 extra_heap_size = 8 << 20;
  u64 physical_base = 0;
  u64 boot_record = 0;  // where it lies, if that matters
  // How tightly its memory lies beside ours; 0: it has whole pages for everything.
  u64 packing = 0;

  bool is_up() const { return stage_ == running; }
  bool is_asleep() const { return stage_ == asleep; }  // or it has shut down
  void wake();                                         // starts its core again
  std::span<const ChannelRow> channels() const { return channels_; }
  u64 channel_table() const { return channel_table_; }

  std::string texts;            // all that the firmware has printed
  std::map<u64, Buffer> loans;  // what it has of our memory, by address
  u64 to_lend = ~u64{0};        // how much it may still have

  std::vector<ProgramEvent> events;                   // what became of our calls
  std::function<void(const ProgramEvent&)> on_event;  // if somebody wants them at once
  std::vector<DebugEvent> debug_events;
  std::vector<ResetNotification> resets;
  std::vector<TracePoint> trace_points;
  std::map<std::string, std::vector<std::byte>> files;  // that the firmware may read and write

  // Sends a command and waits for the reply.
  template <typename Record = NoRecord>
  CommandAnswer<Record> ask(u16 id, const Record& record = {}) {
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
  // The same for many, without a pause between them. Nobody looks at the replies.
  template <typename Record>
  void ask_all(u16 id, std::span<const Record> records) {
    std::vector<Buffer> buffers;
    for (const Record& record : records) {
      buffers.push_back(allocate(sizeof(CommandHeader) + sizeof record));
      buffers.back().at<CommandHeader>().id = id;
      buffers.back().at<Record>(sizeof(CommandHeader)) = record;
    }
    exchange_all(buffers);
    for (; !buffers.empty(); buffers.pop_back()) release(buffers.back());
  }
  // Any message, also a wrong one: a command, or a look into the framework (debugger.h).
  Message exchange(const Message& command) { return exchange(kCommandChannel, command); }
  Message look(const Message& question) { return exchange(kDebugChannel, question); }

  // Buffers for the firmware's pools. What comes back is a message with some of them.
  void lend_buffer(u32 pool, const Buffer& plane, u32 tag);
  void lend_buffers(const BufferMessage& buffers);
  struct ReturnedBuffers {
    u64 argument;
    BufferMessage message;
  };
  std::vector<ReturnedBuffers> returned_buffers;

  // The firmware waits for its messages to come back. Buffers are not even looked for meanwhile.
  void keep_messages(bool on);

 private:
  enum Stage { waits_for_firmware, gave_record, gave_go, running, asleep };

  void hear(u32 index, u32 value);
  void answer();
  void give_record();
  void take_channels();
  void say(ScratchRegister index, u32 value);

  Buffer allocate(u64 size);
  void release(const Buffer& buffer);
  Message exchange(ChannelIndex channel, const Message& question);
  void exchange_all(std::span<const Buffer> commands);
  void send(ChannelIndex channel, const Message& message, u64 word);
  void take_texts();
  void take_events();
  void take_buffers();
  void take_event(const Buffer& message);
  void return_messages();
  void serve_file(FileCall& call);
  void lend_memory();
  u64 lend(u64 size);
  void describe_channels();

  Session& session_;
  soc::NeuralPlatform& platform_;
  Stage stage_ = waits_for_firmware;
  u64 channel_count_ = 0, channel_table_ = 0;
  std::span<ChannelRow> channels_;
  std::vector<Ring> rings_;
  std::vector<std::string> lines_;
  std::vector<Message> kept_;  // of the firmware's messages
  bool keeps_messages_ = false;
  Buffer packed_;  // all that lies tightly together
  u64 next_ = 0;   // in it
};

}  // namespace host
