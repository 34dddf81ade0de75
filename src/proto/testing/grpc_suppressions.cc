// The system's gRPC isn't built for the thread sanitizer, which can't see how its threads agree.
// Every test program that may use it is linked with this, when it is built for that sanitizer.
extern "C" const char* __tsan_default_suppressions() {  // NOLINT: the sanitizer's name
  return "race:libgrpc\nrace:libgpr\nrace:libabsl\nrace:libupb\nrace:libprotobuf\nthread:libgpr\n"
         "race:grpc::internal::CallOpSet\n";
}
