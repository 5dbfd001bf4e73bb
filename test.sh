#!/bin/sh
# Builds everything, passes the tests, starts the real program; then passes the tests again under the address and
# undefined-behaviour sanitizers.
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
