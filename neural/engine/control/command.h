// Describes a command of the host, as a row in its receiver's table:
//
//   constexpr Command kCommands[] = {
//       command<&Oven::get_heat>(OVEN_HEAT),               // returns the reply: Heat get_heat();
//       command<&Oven::set_heat>(OVEN_SET, kExactLength),  // only reads the record: void set_heat(const Heat&);
//       command<&Oven::swap_heat>(OVEN_SWAP),              // changes the record: Acknowledgement swap_heat(Heat&);
//   };
//
// Handlers get a private copy of the record that follows the command's header.
#pragma once
#include <type_traits>

#include "neural/framework/objects/logger.h"
#include "neural/protocol/commands.h"

enum CommandOption : u8 {
  kExactLength = 1,       // no bytes may follow the record
  kExactReplyLength = 2,  // the reply has the record's length; otherwise, the length that the host offers
  kLoggedByHandler = 4,   // the handler prints the command's description itself
};

struct Command {
  static constexpr u16 kMaxRecordSize = 4096;

  u16 id;
  u8 options = 0;
  bool reads = false, writes = false;  // whether the handler reads and writes the record
  u16 size = 0, min_size = 0;          // size of the record, and the smallest size that hosts may send
  Acknowledgement (*answer)(void* receiver, void* record) = nullptr;

  // Returns this command for a record of which hosts may send only the first `bytes` bytes.
  constexpr Command with_min_size(u16 bytes) const {
    Command shorter = *this;
    shorter.min_size = bytes;
    return shorter;
  }
};

// The answer of a handler that cannot execute its command. Logs the reason.
#define REFUSE_COMMAND(reason) (ZQM_MESSAGE("%s", reason), kFailed)

namespace command_detail {
template <auto answer, typename Receiver, typename Result, typename... Record>
consteval Command describe(u16 id, u8 options, Result (Receiver::*)(Record&...)) {
  constexpr bool makes_reply = !std::is_void_v<Result> && !std::is_same_v<Result, Acknowledgement>;
  constexpr bool only_reads = !makes_reply && (std::is_const_v<Record> && ...);
  constexpr u16 size = [] {
    if constexpr (makes_reply)
      return sizeof(Result);
    else
      return (std::size_t{0} + ... + sizeof(Record));
  }();
  static_assert(size <= Command::kMaxRecordSize);
  return {.id = id,
          .options = options,
          .reads = !makes_reply,
          .writes = !only_reads,
          .size = size,
          .min_size = size,
          .answer = [](void* receiver, void* record) {
            auto& own = *static_cast<Receiver*>(receiver);
            if constexpr (std::is_same_v<Result, Acknowledgement>) {
              return (own.*answer)(*static_cast<Record*>(record)...);
            } else {
              if constexpr (makes_reply)
                *static_cast<Result*>(record) = (own.*answer)();
              else
                (own.*answer)(*static_cast<Record*>(record)...);
              return kDone;
            }
          }};
}
}  // namespace command_detail

template <auto answer>
consteval Command command(u16 id, int options = 0) {
  return command_detail::describe<answer>(id, static_cast<u8>(options), answer);
}
