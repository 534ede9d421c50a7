#include "kernel/assert.h"

#include "kernel/module_name.h"

void _ksq_check_failed() { _ksq_vabort(nullptr, nullptr); }

void _ksq_assertion_failed(const char* file, u32 line, const char* condition) {
  const ModuleName module(file);
  KSQ_abort("ASSERTION FAILED: %s:%d\n\t%s\n", module.text, line, condition);
}

void _ksq_assertion_failed(const char* file, u32 line, const char* condition, u64 left, u64 right) {
  const ModuleName module(file);
  KSQ_abort("ASSERTION FAILED: %s:%d: \n\t%s, %llx, %llx\n", module.text, line, condition,
            static_cast<unsigned long long>(left), static_cast<unsigned long long>(right));
}
