// Message queues and counting semaphores identified by number, mutexes, and task information: the services that the
// neural engine's modules use.
#pragma once
#include <cstdarg>
#include <cstddef>

#include "neural/framework/tasks/mutex.h"

using msgQId_t = s64;
using semaId_t = s64;
using mutexId_t = _zqm_mutex*;
constexpr msgQId_t msgQId_Invalid = -1;
constexpr semaId_t semaId_Invalid = -1;
inline const mutexId_t mutexId_Invalid = nullptr;
constexpr u32 MAXMSGQNBR = 64, MAXSEMANBR = 64;

void oxluZqmInit();
void oxluZqmDeInit();

void msgQInit();
void msgQDeInit();
msgQId_t msgQCreate(u32 width, u64 depth);
void msgQDelete(msgQId_t queue);
int msgQSend(msgQId_t queue, const void* message, std::size_t size);  // waits for room
// Returns -1 if there is no such queue. `size` is the buffer's size, and receives the message's size.
int msgQRecv(msgQId_t queue, void* buffer, std::size_t* size);

void semaInit();
void semaDeInit();
semaId_t semaCreate(u64 count);
void semaDelete(semaId_t semaphore);
int semaGive(semaId_t semaphore);
int semaTake(semaId_t semaphore, int wait);  // returns -1 if `wait` is 0 and no unit is available

inline void mutexInit() {}
inline void mutexDeInit() {}
mutexId_t mutexCreate();
void mutexDelete(mutexId_t mutex);
int mutexTake(mutexId_t mutex);
int mutexGive(mutexId_t mutex);

// Memory objects are not used, so these functions do nothing.
void memObjectInit();
void memObjectDeInit();

// Logs a failed check and returns. The check has succeeded if bit 0 of `condition` is set.
[[gnu::format(printf, 2, 3)]] void check_abort(u64 condition, const char* format, ...);
inline void debug(const char*) {}

#define OXLU_CHECK(condition, text) \
  check_abort((condition), "%s/%d assertion failed: %s\n", __FILE_NAME__, __LINE__, text)
