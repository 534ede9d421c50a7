// Linked into every unit test. A test may define a variable that a module under test defines as well, so that check of
// the address sanitizer is disabled.
extern "C" const char* __asan_default_options();
extern "C" const char* __asan_default_options() { return "detect_odr_violation=0"; }
