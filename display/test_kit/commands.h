// Commands of the host to the test services. Requests and answers begin with a TestHeader.
#pragma once
#include "common/types.h"

enum TestCommand : u16 {
  kTestEcho = 128,
  // Creates a service with the given name and a session for it, below the service that receives the command.
  kTestCreate = 129,
  kTestTerminate = 130,  // terminates the service that receives the command
};

struct TestHeader {
  u64 first;
  u64 time;  // time of the answer
  u64 last;
};
