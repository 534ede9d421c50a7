// What the host asks the sessions of the test services. Payload and answer begin with a TestHeader.
#pragma once
#include "common/types.h"

enum TestCommand : u16 {
  kTestEcho = 128,
  kTestCreate = 129,     // a service of the name that follows, and its session; below the one that is asked
  kTestTerminate = 130,  // the service that is asked
};

struct TestHeader {
  u64 first;
  u64 time;  // of the answer
  u64 last;
};
