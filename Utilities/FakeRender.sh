#!/bin/sh
# The renderer of the product "Test Repeat + Merge": creates the file named after "-mxi:". It is large
# enough to pass as an image.
for argument; do
    case $argument in
    -mxi:*) printf '%1000s\n' "A test image" >"${argument#-mxi:}" || exit ;;
    esac
done
