# What `cmake --install` puts in place: headers, libraries, the host's folder, and what other builds find
# the library with (a CMake package and a pkg-config file).
include(CMakePackageConfigHelpers)

install(TARGETS halden kinemo EXPORT KinemoTargets
        LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR} NAMELINK_COMPONENT Development)
# Without what is for tests, for the plug-ins that come with the library, or for the library and its host alone.
set(inner_headers angles buffer_attachments component_frame contents_lock disk_size drop_error fast_loop
  file_identity file_types handle_contents kept lasting lost_files mutex new_windows plain_locale published same_letters semaphore service_role stored_names
  stream_descriptors
  thread_owned
  grevel/closed_port grevel/replacing_worlds grevel/screen_pixels grevel/text_direction)
list(JOIN inner_headers "|" inner_headers)
install(DIRECTORY include/ DESTINATION ${CMAKE_INSTALL_INCLUDEDIR} PATTERN .clang-format EXCLUDE
        PATTERN testing EXCLUDE PATTERN own_plug_ins EXCLUDE REGEX "/host/(${inner_headers})\\.h$" EXCLUDE)
install(DIRECTORY ${KINEMO_HOST_DIR}/System ${KINEMO_HOST_DIR}/Library ${KINEMO_HOST_DIR}/Volumes
        DESTINATION ${CMAKE_INSTALL_LIBDIR}/halden)

set(package_dir ${CMAKE_INSTALL_LIBDIR}/cmake/Kinemo)
install(EXPORT KinemoTargets NAMESPACE Kinemo:: DESTINATION ${package_dir})
file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/KinemoConfig.cmake
     CONTENT "include(\${CMAKE_CURRENT_LIST_DIR}/KinemoTargets.cmake)\n" @ONLY)
write_basic_package_version_file(${CMAKE_BINARY_DIR}/KinemoConfigVersion.cmake
                                 COMPATIBILITY SameMajorVersion)
install(FILES ${CMAKE_BINARY_DIR}/KinemoConfig.cmake ${CMAKE_BINARY_DIR}/KinemoConfigVersion.cmake
        DESTINATION ${package_dir})

# The file finds its neighbours from where it lies, so an installed tree can be moved.
file(RELATIVE_PATH up /${CMAKE_INSTALL_LIBDIR}/pkgconfig /)
set(KINEMO_PC_INCLUDEDIR "\${pcfiledir}/${up}${CMAKE_INSTALL_INCLUDEDIR}")
configure_file(cmake/kinemo.pc.in ${CMAKE_BINARY_DIR}/kinemo.pc @ONLY)
install(FILES ${CMAKE_BINARY_DIR}/kinemo.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
