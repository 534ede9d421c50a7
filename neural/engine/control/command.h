// A command of the host, as a row in its receiver's table:
//
//   constexpr Command kCommands[] = {
//       command<&Oven::tell_heat>(OVEN_HEAT),              // Heat tell_heat(): makes the reply
//       command<&Oven::set_heat>(OVEN_SET, kExactLength),  // void set_heat(const Heat&): only reads
//       command<&Oven::swap_heat>(OVEN_SWAP),              // Acknowledgement swap_heat(Heat&): makes the reply of it
//   };
//
// Handlers get a copy of the record, behind the command's header; nobody else can change it.
#pragma once
#include <type_traits>

#include "neural/framework/objects/logger.h"
#include "neural/protocol/commands.h"

enum CommandOption : u8 {
  kExactLength = 1,  // nothing may follow the record
  kExactReply = 2,   // the same for the reply, which otherwise fills the room for it
  kOwnWords = 4,     // the handler prints what the command is
};

struct Command {
  static constexpr u16 kLargestRecord = 4096;

  u16 id;
  u8 options = 0;
  bool reads = false, writes = false;  // its record
  u16 size = 0, least = 0;             // of the record, and of what the host must know of it
  Acknowledgement (*answer)(void* receiver, void* record) = nullptr;

  constexpr Command since(u16 bytes) const {  // the record has grown since then
    Command older = *this;
    older.least = bytes;
    return older;
  }
};

// What a handler answers whose command cannot be done; the log says why.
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
  static_assert(size <= Command::kLargestRecord);
  return {.id = id,
          .options = options,
          .reads = !makes_reply,
          .writes = !only_reads,
          .size = size,
          .least = size,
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
