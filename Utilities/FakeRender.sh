#!/bin/sh
# The renderer of the product "Test Repeat + Merge": creates the file named after "-mxi:".
for argument; do
    case $argument in
    -mxi:*) echo "A test image" >"${argument#-mxi:}" || exit ;;
    esac
done
