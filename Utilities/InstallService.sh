#!/bin/sh
# Usage: InstallService.sh PROGRAM [SWITCHES]
# Runs a Plonix program as a systemd service with these switches, instead of an older installation.
program=$1
shift
directory=$(dirname "$(readlink -f "$0")")

"$directory/RemoveService.sh" "$program" || exit
"$directory/../$program" "$@" -InstallService || exit

# A copy of the program that is just shutting down makes the first attempt fail. The service then
# starts again by itself after 5 seconds.
systemctl start "$program" || { sleep 10 && systemctl is-active "$program"; }
