#!/bin/sh
# test.sh: checks the format, builds everything without a warning, lets clang watch the locks, passes the tests and
# starts the real program, as built and as installed.
# test.sh all: then the tests pass again under the address and undefined-behaviour sanitizers, and those with the most
# threads under the thread sanitizer.
. "$(dirname "$0")/scripts/setup.sh"
THREADED="platform
camlib/core
netcam/usys
netcam/n2f
netcam/core
netcam/sim
dovrin
imaging/livestack
app/capture/aids"

install_packages
find "$ROOT" \( -name 'build*' -o -name .git \) -type d -prune -o -regex '.*\.\(c\|cc\|cpp\|h\|inl\)' -print0 |
  xargs -0 -n 40 -P "$(nproc)" clang-format --dry-run --Werror

configure "$BUILD" -DWARNINGS_FAIL=ON
cmake --build "$BUILD" --target all benches
"$ROOT/scripts/locks.sh" "$BUILD"
alone ctest --test-dir "$BUILD" --output-on-failure -j4
alone "$ROOT/scripts/starts.sh" "$BUILD/bin/ortelan"
alone "$ROOT/scripts/installed_program.sh" "$BUILD"
[ "${1:-}" = all ] || exit 0

configure "$BUILD/address" -DSANITIZE=address
cmake --build "$BUILD/address"
alone ctest --test-dir "$BUILD/address" --output-on-failure -j4

configure "$BUILD/thread" -DSANITIZE=thread
cmake --build "$BUILD/thread" --target $(echo "$THREADED" | tr / _ | sed 's/$/_test/')
alone ctest --test-dir "$BUILD/thread" --output-on-failure -j2 -R "^($(echo $THREADED | tr ' ' '|'))\$"
