extern "C" {
extern const char __ksq_version_string[] = "1.0";
}
