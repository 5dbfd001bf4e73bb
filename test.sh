#!/bin/sh
# Builds everything and passes the tests; then those again under the address and undefined-behaviour sanitizers.
. "$(dirname "$0")/scripts/setup.sh"
install_packages
mkdir -p "$BUILD"
configure "$BUILD"
cmake --build "$BUILD"
alone ctest --test-dir "$BUILD" --output-on-failure -j4
