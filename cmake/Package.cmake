# The target "package" builds plonix.deb, which installs everything in /opt/plonix.

set(debian ${PROJECT_SOURCE_DIR}/cmake/debian)
if(GUI)
    # Only the package has it, because it is outside the prefix.
    install(FILES ${debian}/plonix.desktop DESTINATION /usr/share/applications
        COMPONENT desktop EXCLUDE_FROM_ALL)
endif()

set(CPACK_GENERATOR DEB)
set(CPACK_PACKAGE_CONTACT Plonix)
set(CPACK_PACKAGE_DESCRIPTION_SUMMARY "Render farm manager")
set(CPACK_PACKAGE_FILE_NAME plonix)
set(CPACK_PROJECT_CONFIG_FILE ${debian}/version.cmake)
set(CPACK_PRE_BUILD_SCRIPTS ${debian}/permissions.cmake)
set(CPACK_SET_DESTDIR ON)
set(CPACK_INSTALL_PREFIX /opt/plonix)
set(CPACK_INSTALL_CMAKE_PROJECTS
    ${PROJECT_BINARY_DIR} Plonix ALL / ${PROJECT_BINARY_DIR} Plonix desktop /)
set(CPACK_DEBIAN_PACKAGE_CONTROL_EXTRA ${debian}/conffiles ${debian}/postinst)
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
set(CPACK_DEBIAN_PACKAGE_RECOMMENDS polkitd) # for the power scripts of services
set(CPACK_DEBIAN_PACKAGE_SUGGESTS xdg-utils)
include(CPack)
