#!/bin/sh
# Usage: RemoveService.sh PROGRAM
# Stops and removes the systemd service of a Plonix program. Does nothing if there is none.
[ -e "/etc/systemd/system/$1.service" ] || exit 0
systemctl stop "$1" && exec "$(dirname "$(readlink -f "$0")")/../$1" -RemoveService
