#!/bin/sh
# installed_example.sh BUILD LIBRARY SOURCE [COMMAND...]: uses a library as a stranger would, who has its installed
# files and nothing else. cmake/install.cmake calls it and gives CMAKE, CC, CXX, CFLAGS and LIBDIR.
set -eu
build=$1 library=$2 source=$3
shift 3
prefix=$(mktemp -d)
trap 'rm -rf "$prefix"' EXIT
"$CMAKE" --install "$build" --prefix "$prefix" --component "$library" >/dev/null
export PKG_CONFIG_LIBDIR="$prefix/$LIBDIR/pkgconfig" EXAMPLE="$prefix/example"
strict="-Wall -Wextra -pedantic -Werror"

# The C header stands alone, in an old C++ too; that of the interfaces finds what it includes, and may follow the other.
for header in "$prefix"/include/*.h; do
  name=${header##*/}
  case $name in
    i*) flags="-std=c++20 $(pkg-config --cflags "$library") -include ${name#i}" ;;
    *) flags=-std=c++11 ;;
  esac
  echo "#include \"$header\"" | "$CXX" $flags $strict -fsyntax-only -x c++ -
done
"$CC" -std=c99 $strict $CFLAGS "$source" -o "$EXAMPLE" $(pkg-config --cflags --libs "$library") \
  -Wl,-rpath,"$(pkg-config --variable=libdir "$library")"

export PLATFORM_SETTINGS=:memory: XDG_DATA_HOME="$prefix/data" QUORLAN_LOCAL_IPV4=127.0.0.1
[ $# -gt 0 ] || set -- "$EXAMPLE"
"$@"
