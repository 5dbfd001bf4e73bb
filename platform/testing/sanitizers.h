// For the mains of the test programs: what the sanitizers are to leave alone.
#pragma once

// What libraries do among themselves is no race. They aren't built for the thread sanitizer, so it doesn't see how
// their threads meet.
extern "C" __attribute__((used, visibility("default"))) inline const char* __tsan_default_suppressions() {
  return "race:libavcodec.so\n"
         "race:libavutil.so\n"
         "race:libx265.so\n"
         "called_from_lib:libtbb.so\n"
         "called_from_lib:libglib-2.0.so\n"
         "called_from_lib:libQt6Core.so\n"
         "called_from_lib:libQt6Gui.so\n"
         "race:QEvent::type\n";  // an event on its way through Qt
}

// The search for leaks crashes now and then on what it notes of threads' variables; it finds them without, too. OpenCL
// compilers set a signal stack of their own.
extern "C" __attribute__((used, visibility("default"))) inline const char* __asan_default_options() {
  return "intercept_tls_get_addr=0:use_sigaltstack=0";
}
