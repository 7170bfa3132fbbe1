#!/bin/sh
# Usage: InstallService.sh PROGRAM [SWITCHES]
# Runs a Plonix program as a systemd service with these switches, instead of an older installation.
# If that fails, the older one comes back.
program=$1
shift
directory=$(dirname "$(readlink -f "$0")")
unit=/etc/systemd/system/$program.service

install_and_start()
{
    "$directory/../$program" "$@" -InstallService || return
    # It fails while another copy of the program is still shutting down.
    for attempt in 1 2 3 4 5 6; do
        systemctl start "$program" && return
        sleep 5
    done
    return 1
}

if [ -e "$unit" ]; then
    systemctl stop "$program" && mv "$unit" "$unit.old" || exit
fi
if install_and_start "$@"; then
    rm -f "$unit.old"
    exit
fi
"$directory/RemoveService.sh" "$program"
if [ -e "$unit.old" ]; then
    mv "$unit.old" "$unit"
    systemctl enable --now "$program"
fi
exit 1
