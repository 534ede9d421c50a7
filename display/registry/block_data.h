// Lets the host read and write records of the pipe's hardware blocks, such as calibrations, configurations and states.
// The host selects a record by the number of its type. Each block registers its records when it starts. Either the
// function for reading or the one for writing may be missing.
//
//   pipe.block_data.add<&UPBlock_PRC_v2::get_config, &UPBlock_PRC_v2::set_config>(3, *this);
#pragma once
#include <array>
#include <functional>
#include <span>
#include <type_traits>
#include <vector>

#include "display/protocol/block_record.h"
#include "display/protocol/status.h"

namespace GXV {

// Numbers with which the host selects one of several records of a type.
using BlockParameters = std::span<const u64>;

// Describes records that refer to a buffer with additional data in the host's memory.
struct BlockBuffer {
  u32 version = 0;  // only records whose first word has this value refer to a buffer; 0: none do
  // Positions in the record at which the buffer's address (64 bits) and size (32 bits) are stored.
  u32 address = 0, size = 0;
};

class GXVBlockManager {
 public:
  struct ParameterCount {
    u32 min, max;
  };
  // Selects whether the framebuffer's gate is locked while the handler runs.
  enum Locking : bool { kWithGate, kWithoutGate };
  using RecordAccessor = GXVStatus (*)(void* owner, void* record, BlockParameters parameters,
                                       std::span<u8> buffer);
  struct Handler {
    u32 type;
    std::size_t size;  // size of the record in bytes
    ParameterCount parameters;
    void* owner;
    RecordAccessor get, set;  // functions that read and write the record; may be null
    Locking locking;
    BlockBuffer buffer;
    // Whether `get` fills the buffer that the record refers to. The host can then request only the buffer's content,
    // with get_block_buffer().
    bool fills_buffer;
  };

  void add(const Handler& handler);  // if a type has several handlers, the first one is used

  template <auto get, auto set = nullptr, typename Owner>
  void add(u32 type, Owner& owner, ParameterCount parameters = {}, Locking locking = kWithGate) {
    add(handler<get, set>(type, owner, parameters, locking, {}));
  }
  template <auto get, auto set = nullptr, typename Owner>
  void add(u32 type, Owner& owner, ParameterCount parameters, const BlockBuffer& buffer) {
    add(handler<get, set>(type, owner, parameters, kWithGate, buffer));
  }

  // These functions return GXV_UNSUPPORTED if no handler is registered for the type, and GXV_INVALID if the record has
  // a wrong size.
  GXVStatus get_block_data(u32 type, BlockParameters parameters, std::span<u8> record) const;
  GXVStatus set_block_data(u32 type, BlockParameters parameters, std::span<const u8> record) const;
  GXVStatus get_block_buffer(u32 type, BlockParameters parameters, std::span<const u8> record) const;

  // Runs an action inside the gate of the framebuffer.
  using Action = std::function<GXVStatus()>;
  GXVStatus (*in_gate)(const Action& action) = [](const Action& action) { return action(); };
  // Runs an action with a buffer in the host's memory. Fails if the memory is not accessible.
  using BufferAction = std::function<GXVStatus(std::span<u8> buffer)>;
  GXVStatus (*with_buffer)(u64 address, u32 size, const BufferAction& action) =
      [](u64, u32, const BufferAction& action) { return action({}); };

  // These functions handle the host's calls. Arguments without a name are not used. `reserved` must be 0.
  CallStatus set_block(u64, u32 type, u32 reserved, const BlockHeader& header, u32 parameters,
                       const PipeBlockRecord& record, u64 length, bool) const;
  CallStatus get_block(u64, u32 type, u32 reserved, const BlockHeader& header, u32 parameters, u64 length,
                       PipeBlockRecord& record) const;
  CallStatus get_buf_block(u64, u32 type, u32 reserved, const BlockHeader& header, u32 parameters,
                           const PipeBlockRecord& record, u64 length, bool) const;

 private:
  template <auto operation>
  static constexpr bool is_missing = std::is_null_pointer_v<decltype(operation)>;

  template <typename Function>
  struct RecordOf;
  template <typename Owner, typename Record, typename... Rest>
  struct RecordOf<GXVStatus (Owner::*)(Record&, Rest...)> {
    using Type = std::remove_const_t<Record>;
  };
  template <typename Owner, typename Record, typename... Rest>
  struct RecordOf<GXVStatus (Owner::*)(Record&, Rest...) const> : RecordOf<GXVStatus (Owner::*)(Record&)> {};

  template <typename Owner, typename Record, auto operation>
  static constexpr bool takes_buffer =
      std::is_invocable_v<decltype(operation), Owner&, Record&, BlockParameters, std::span<u8>>;

  template <typename Owner, typename Record, auto operation>
  static constexpr RecordAccessor transfer() {
    if constexpr (is_missing<operation>)
      return nullptr;
    else
      return [](void* owner, void* bytes, BlockParameters parameters, std::span<u8> buffer) -> GXVStatus {
        Owner& target = *static_cast<Owner*>(owner);
        Record& record = *static_cast<Record*>(bytes);
        if constexpr (takes_buffer<Owner, Record, operation>)
          return (target.*operation)(record, parameters, buffer);
        else if constexpr (std::is_invocable_v<decltype(operation), Owner&, Record&, BlockParameters>)
          return (target.*operation)(record, parameters);
        else
          return (target.*operation)(record);
      };
  }

  template <auto get, auto set, typename Owner>
  static Handler handler(u32 type, Owner& owner, ParameterCount parameters, Locking locking,
                         const BlockBuffer& buffer) {
    using Record = RecordOf<std::conditional_t<is_missing<get>, decltype(set), decltype(get)>>::Type;
    return {type,
            sizeof(Record),
            parameters,
            &owner,
            transfer<Owner, Record, get>(),
            transfer<Owner, Record, set>(),
            locking,
            buffer,
            takes_buffer<Owner, Record, get>};
  }

  const Handler* find_handler(u32 type, RecordAccessor Handler::*direction) const;
  static GXVStatus check(const Handler* handler, BlockParameters parameters, std::span<const u8> record);
  GXVStatus run(const Handler& handler, RecordAccessor transfer, BlockParameters parameters,
                std::span<const u8> in, std::span<u8> out) const;

  std::vector<Handler> handlers_;
};

}  // namespace GXV
