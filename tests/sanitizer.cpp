// Part of every unit test, which may define a variable that a module it uses has as well.
extern "C" const char* __asan_default_options();
extern "C" const char* __asan_default_options() { return "detect_odr_violation=0"; }
