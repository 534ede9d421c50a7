// The host's looks into the firmware's framework on "DEBUG". A message has the place and the length of a record, which
// comes back with what the firmware knows. Objects and state machines are named by handles that earlier records gave.
#pragma once
#include "common/types.h"

namespace neural_debug {

enum Look : u16 {
  // Texts: TextRecord.
  kConfiguration = 0,
  kTaskTimes = 1,
  kAllTaskTimes = 2,
  kTasks = 3,
  kInterrupts = 21,
  kPools = 22,
  kSharedMemory = 25,

  kRoot = 4,          // ObjectRecord
  kObjectByName = 5,  // NamedObject
  kChildCount = 6,    // ChildCount
  kChild = 7,         // ChildRecord
  kObjectList = 8,    // ObjectText, as the next two; handle 0 is the root
  kObjectInfo = 9,
  kObjectInfoRecursive = 10,
  kLevel = 11,  // LevelRecord, as the next two
  kSetLevel = 12,
  kSetLevelRecursive = 13,  // handle 0 is the root

  kMachineCount = 14,     // MachineCount
  kMachineByIndex = 15,   // IndexedMachine
  kMachineByName = 16,    // NamedMachine
  kMachineLevel = 17,     // LevelRecord, as the next one
  kSetMachineLevel = 18,  // gives what it was
  kMachineLog = 19,       // ObjectText

  kUnitTests = 26,        // UnitTests
  kEnvironment = 27,      // ObjectRecord
  kSpecialFunction = 28,  // SpecialFunction

  kCommands,  // those from here on are other agents'
};

enum Status : u16 {
  kSeen = 0,
  kNotThere = 1,  // no such handle, name or index
  kUnknownLook = 2,
};

struct Header {
  u32 unused;
  u16 command;
  u16 status;
  u32 verbose;  // not 0: the firmware's log tells of it, too
};
static_assert(sizeof(Header) == 12);

constexpr u32 kNameSize = 32;
inline void copy_name(char (&to)[kNameSize], const char* name) {  // longer ones are cut
  u32 length = 0;
  while (length < kNameSize - 1 && name[length]) ++length;
  for (u32 i = 0; i < kNameSize; ++i) to[i] = i < length ? name[i] : char{0};
}
constexpr u32 kMostLevel = 255;
struct Object {
  u64 handle;
  char name[kNameSize];
  u32 level, children;
};

// With room 0 the text goes to the firmware's log.
struct TextRecord {
  static constexpr u32 kText = 16;  // where it begins
  Header header;
  u32 room;
};
static_assert(sizeof(TextRecord) == TextRecord::kText);

struct [[gnu::packed, gnu::aligned(4)]] ObjectText {
  static constexpr u32 kText = 28;
  Header header;
  u32 unused;
  u64 handle;
  u32 room;
};
static_assert(sizeof(ObjectText) == ObjectText::kText);

struct ObjectRecord {
  Header header;
  u32 unused;
  Object object;
};
struct NamedObject {
  Header header;
  char name[kNameSize];
  u32 unused;
  u64 handle;
  u32 level, children;
};
static_assert(offsetof(NamedObject, handle) == 48);
struct ChildCount {
  Header header;
  u32 unused;
  u64 handle;
  u32 count;
};
struct ChildRecord {
  Header header;
  u32 unused;
  u64 handle;
  u32 index;
  Object child;  // handle 0: there is none
};
static_assert(offsetof(ChildRecord, child) == 32);
struct LevelRecord {
  Header header;
  u32 unused;
  u64 handle;
  u32 level;  // the new one; in the reply, what it was or is
};

struct MachineCount {
  Header header;
  u32 count;
};
struct IndexedMachine {
  Header header;
  u32 index;
  u64 handle;
  char name[kNameSize];
};
struct NamedMachine {
  Header header;
  char name[kNameSize];
  u32 unused;
  u64 handle;
};
struct UnitTests {
  Header header;
  u32 is_complete, passes, fails, milliseconds;
};
struct SpecialFunction {
  Header header;
  u32 unused;
  u64 handle;
  u64 arguments[4];
};
static_assert(sizeof(SpecialFunction) == 56);

}  // namespace neural_debug
