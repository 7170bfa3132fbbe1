#!/bin/sh
exec "$(dirname "$0")/InstallService.sh" PlonixMaster "$@"
