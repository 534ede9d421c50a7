// Linked into every unit test. A test may define a variable that a module under test defines as well, so the address
// sanitizer's check for duplicate definitions is disabled.
extern "C" const char* __asan_default_options();
extern "C" const char* __asan_default_options() { return "detect_odr_violation=0"; }
