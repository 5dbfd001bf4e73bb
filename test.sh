#!/bin/sh
# Builds everything, passes the tests and starts the real program. Then the tests pass again under the address and
# undefined-behaviour sanitizers, and those with the most threads under the thread sanitizer.
. "$(dirname "$0")/scripts/setup.sh"
install_packages
mkdir -p "$BUILD"
configure "$BUILD"
cmake --build "$BUILD"
alone ctest --test-dir "$BUILD" --output-on-failure -j4
alone "$ROOT/scripts/starts.sh" "$BUILD/bin/ortelan"

configure "$BUILD/address" -DSANITIZE=address
cmake --build "$BUILD/address"
alone ctest --test-dir "$BUILD/address" --output-on-failure -j4

configure "$BUILD/thread" -DSANITIZE=thread
cmake --build "$BUILD/thread" --target platform_test camlib_core_test netcam_core_test
alone ctest --test-dir "$BUILD/thread" --output-on-failure -j2 -R '^(platform|camlib/core|netcam/core)$'
