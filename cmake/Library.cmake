# libkinemo.so, linked twice from the same objects under one soname: "kinemo" shows its users what
# include/kinemo/ declares and hides the rest; "kinemo_open" shows the tests everything. Plug-ins are
# linked to the first, and the loader takes their need as met by the second when that one is there.
target_include_directories(kinemo_objects PUBLIC ${CMAKE_SOURCE_DIR}/include PRIVATE ${CMAKE_SOURCE_DIR})
target_link_libraries(kinemo_objects PRIVATE kinemo_warnings PUBLIC halden)

set(KINEMO_VERSION_SCRIPT ${CMAKE_BINARY_DIR}/kinemo.map)
set(KINEMO_EXPORT_LIST ${CMAKE_BINARY_DIR}/exports.txt)
file(GLOB headers CONFIGURE_DEPENDS include/kinemo/*.h include/kinemo/*/*.h)
add_custom_command(OUTPUT ${KINEMO_VERSION_SCRIPT} ${KINEMO_EXPORT_LIST}
  COMMAND Python3::Interpreter ${CMAKE_SOURCE_DIR}/cmake/exports.py ${CMAKE_SOURCE_DIR}/include/kinemo
          ${KINEMO_VERSION_SCRIPT} ${KINEMO_EXPORT_LIST}
  DEPENDS cmake/exports.py cmake/declarations.py ${headers} VERBATIM)
add_custom_target(kinemo_exports DEPENDS ${KINEMO_VERSION_SCRIPT} ${KINEMO_EXPORT_LIST})

function(kinemo_library name folder)
  add_library(${name} SHARED $<TARGET_OBJECTS:kinemo_objects>)
  set_target_properties(${name} PROPERTIES OUTPUT_NAME kinemo SOVERSION 1 INSTALL_RPATH "$ORIGIN"
                        LIBRARY_OUTPUT_DIRECTORY ${folder})
  target_include_directories(${name} PUBLIC $<BUILD_INTERFACE:${CMAKE_SOURCE_DIR}/include>
                             $<INSTALL_INTERFACE:${CMAKE_INSTALL_INCLUDEDIR}>)
  target_compile_features(${name} INTERFACE cxx_std_20)
  target_compile_options(${name} INTERFACE -Wno-multichar)
  target_link_libraries(${name} PUBLIC halden)
endfunction()
kinemo_library(kinemo ${KINEMO_LIBRARY_DIR})
target_link_options(kinemo PRIVATE -Wl,--version-script,${KINEMO_VERSION_SCRIPT})
set_target_properties(kinemo PROPERTIES LINK_DEPENDS ${KINEMO_VERSION_SCRIPT})
add_dependencies(kinemo kinemo_exports)
kinemo_library(kinemo_open ${KINEMO_LIBRARY_DIR}/open)
target_include_directories(kinemo_open INTERFACE ${CMAKE_SOURCE_DIR})
