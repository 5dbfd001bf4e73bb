// Settings of the sanitizers for the test programs. The files with the main functions of these programs include this
// header.
#pragma once

// Libraries aren't built for the thread sanitizer. It doesn't see how their threads synchronise, and reports races
// where there are none.
extern "C" __attribute__((used, visibility("default"))) inline const char* __tsan_default_suppressions() {
  return "race:libavcodec.so\n"
         "race:libavutil.so\n"
         "race:libx265.so\n"
         "called_from_lib:libtbb.so\n"
         "called_from_lib:libglib-2.0.so\n"
         "called_from_lib:libQt6Core.so\n"
         "called_from_lib:libQt6Gui.so\n"
         "race:QEvent::type\n";  // for events that Qt passes from one thread to another
}

// The address sanitizer must not keep track of thread-local variables, since that sometimes crashes its search for
// leaks. It gets no signal stack, since OpenCL compilers set one of their own.
extern "C" __attribute__((used, visibility("default"))) inline const char* __asan_default_options() {
  return "intercept_tls_get_addr=0:use_sigaltstack=0";
}
