#!/bin/sh
# The dynamic library exports the names that a host needs and no other. It has no global objects to
# construct, no allocation that throws, and none of the kit's kernels. Usage: exports.sh liblx.so
set -eu

exported=$(nm --dynamic --defined-only --just-symbols "$1" | LC_ALL=C sort | xargs)
echo "$exported"
[ "$exported" = "GetLxLibrary qz_lx_hdr_abort qz_lx_hdr_compose qz_lx_hdr_init qz_lx_hdr_uninit \
qz_lx_init qz_lx_ull_abort qz_lx_ull_compose qz_lx_ull_init qz_lx_ull_uninit qz_lx_uninit" ]
! nm --demangle "$1" | grep -E '_GLOBAL__sub_I|operator new[^,]*$|(narrow|wide)::'
