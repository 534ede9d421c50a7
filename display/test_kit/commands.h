// Commands of the host to the test services. Requests and answers begin with a TestHeader.
#pragma once
#include "common/types.h"

enum TestCommand : u16 {
  kTestEcho = 128,
  // Creates a service with the given name, and a session for it. The new service is attached to the one that receives
  // the command.
  kTestCreate = 129,
  kTestTerminate = 130,  // terminates the service that receives the command
};

struct TestHeader {
  u64 first;
  u64 time;  // when the answer was sent
  u64 last;
};
