// The host's queries about the firmware's framework, on the channel "DEBUG". A message contains address and length of a
// record, which is returned with the answer. Objects and state machines are identified by handles from earlier answers.
#pragma once
#include "common/types.h"

namespace neural_debug {

enum Query : u16 {
  // These use TextRecord.
  kConfiguration = 0,
  kTaskTimes = 1,
  kAllTaskTimes = 2,  // the same as kTaskTimes
  kTasks = 3,
  kInterrupts = 21,
  kBufferPools = 22,
  kSharedMemory = 25,

  kRootObject = 4,        // uses ObjectRecord
  kObjectByName = 5,      // uses NamedObject
  kChildObjectCount = 6,  // uses ChildCount
  kChildObject = 7,       // uses ChildRecord
  kObjectList = 8,        // uses ObjectText, like the next two; handle 0 is the root
  kObjectInfo = 9,
  kObjectInfoRecursive = 10,
  kLogLevel = 11,  // uses LogLevelRecord, like the next two
  kSetLogLevel = 12,
  kSetLogLevelRecursively = 13,  // handle 0 is the root

  kStateMachineCount = 14,        // uses StateMachineCount
  kStateMachineByIndex = 15,      // uses IndexedStateMachine
  kStateMachineByName = 16,       // uses NamedStateMachine
  kStateMachineLogLevel = 17,     // uses LogLevelRecord
  kSetStateMachineLogLevel = 18,  // uses LogLevelRecord; returns the previous level
  kStateMachineLog = 19,          // uses ObjectText; the text is always empty

  kUnitTests = 26,         // uses UnitTestResults, which are all 0 because the image contains no unit tests
  kEnvironment = 27,       // uses ObjectRecord
  kRunDebugFunction = 28,  // uses DebugFunctionCall

  kCommands,  // codes from here on are for extensions
};

enum Status : u16 {
  kSuccess = 0,
  kNotFound = 1,  // unknown handle, name or index
  kUnknownQuery = 2,
};

struct Header {
  u32 unused;
  u16 command;
  u16 status;
  u32 verbose;  // if not 0, the query is also logged by the firmware
};
static_assert(sizeof(Header) == 12);

constexpr u32 kNameSize = 32;
inline void copy_name(char (&to)[kNameSize], const char* name) {  // cuts names that are too long
  u32 length = 0;
  while (length < kNameSize - 1 && name[length]) ++length;
  for (u32 i = 0; i < kNameSize; ++i) to[i] = i < length ? name[i] : char{0};
}
constexpr u32 kMaxLevel = 255;
struct Object {
  u64 handle;
  char name[kNameSize];
  u32 level, children;
};

// If `capacity` is 0, the text is written to the firmware's log.
struct TextRecord {
  static constexpr u32 kTextOffset = 16;  // offset of the text
  Header header;
  u32 capacity;
};
static_assert(sizeof(TextRecord) == TextRecord::kTextOffset);

struct [[gnu::packed, gnu::aligned(4)]] ObjectText {
  static constexpr u32 kTextOffset = 28;
  Header header;
  u32 unused;
  u64 handle;
  u32 capacity;
};
static_assert(sizeof(ObjectText) == ObjectText::kTextOffset);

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
  Object child;  // handle 0: no such child
};
static_assert(offsetof(ChildRecord, child) == 32);
struct LogLevelRecord {
  Header header;
  u32 unused;
  u64 handle;
  // The new level; the reply contains the previous level, or the current one if the command only reads it.
  u32 level;
};

struct StateMachineCount {
  Header header;
  u32 count;
};
struct IndexedStateMachine {
  Header header;
  u32 index;
  u64 handle;
  char name[kNameSize];
};
struct NamedStateMachine {
  Header header;
  char name[kNameSize];
  u32 unused;
  u64 handle;
};
struct UnitTestResults {
  Header header;
  u32 is_complete, passes, fails, milliseconds;
};
struct DebugFunctionCall {
  Header header;
  u32 unused;
  u64 handle;
  u64 arguments[4];
};
static_assert(sizeof(DebugFunctionCall) == 56);

}  // namespace neural_debug
