# apt ignores a package whose version is already installed.
string(TIMESTAMP CPACK_PACKAGE_VERSION %Y%m%d.%H%M%S UTC)
