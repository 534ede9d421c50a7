// The short name of a source file in messages: "thread" for "kernel/threads/thread.cpp".
#pragma once

struct ModuleName {
  explicit ModuleName(const char* file) {
    for (const char* at = file; *at; ++at)
      if (*at == '/') file = at + 1;
    unsigned length = 0;
    for (; file[length] && file[length] != '.' && length < sizeof text - 1; ++length)
      text[length] = file[length];
    text[length] = 0;
  }
  char text[32];
};
