// The build text of an image without one.
extern "C" {
extern const char KSQ_client_version_string[] = "unnamed";
}
