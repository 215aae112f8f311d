# What the short CMakeLists.txt of each folder calls. A folder's target is made of all its .cpp files.

# sources_in_batches(target SOURCE...): gives the target these files, those of one folder compiled together (a large
# folder in several parts), since most of a file's compile time goes into reading headers. So helpers of one folder
# have different names. KINEMO_SINGLE_FILES: folders whose files are compiled one by one, "." for all.
function(sources_in_batches target)
  target_sources(${target} PRIVATE ${ARGN})
  set_target_properties(${target} PROPERTIES UNITY_BUILD ON UNITY_BUILD_MODE GROUP)
  set(folders "")
  foreach(source ${ARGN})
    cmake_path(GET source PARENT_PATH folder)
    cmake_path(RELATIVE_PATH folder BASE_DIRECTORY ${CMAKE_SOURCE_DIR})
    list(APPEND folders ${folder})
    list(APPEND "files in ${folder}" ${source})
  endforeach()
  list(REMOVE_DUPLICATES folders)
  foreach(folder ${folders})
    if("." IN_LIST KINEMO_SINGLE_FILES OR folder IN_LIST KINEMO_SINGLE_FILES)
      continue()
    endif()
    set(files ${files\ in\ ${folder}})
    string(REPLACE "/" "_" name ${folder})
    list(LENGTH files count)
    math(EXPR parts "(${count} + 11) / 12")
    set(position 0)
    foreach(source ${files})
      math(EXPR part "${position} * ${parts} / ${count} + 1")
      math(EXPR position "${position} + 1")
      set_source_files_properties(${source} TARGET_DIRECTORY ${target} PROPERTIES UNITY_GROUP ${name}_${part})
    endforeach()
  endforeach()
endfunction()

# host_family(): the .cpp files of this folder belong to libhalden.so.
function(host_family)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
  sources_in_batches(halden ${sources})
endfunction()

# subsystem(): the .cpp files of this folder belong to libkinemo.so.
function(subsystem)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
  sources_in_batches(kinemo_objects ${sources})
endfunction()

# plugin(name [LIBRARIES ...] [HOST_ONLY]): a shared object in the host's Components folder, made of
# this folder's .cpp files. HOST_ONLY: it does not need the library.
function(plugin name)
  cmake_parse_arguments(arg "HOST_ONLY" "" "LIBRARIES" ${ARGN})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
  add_library(${name} MODULE)
  sources_in_batches(${name} ${sources})
  set_target_properties(${name} PROPERTIES PREFIX "" CXX_VISIBILITY_PRESET hidden
    VISIBILITY_INLINES_HIDDEN ON LIBRARY_OUTPUT_DIRECTORY ${KINEMO_HOST_DIR}/Components
    INSTALL_RPATH "$ORIGIN/../..")
  target_link_libraries(${name} PRIVATE kinemo_warnings halden ${arg_LIBRARIES})
  target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR}/components)  # for shared/
  if(NOT arg_HOST_ONLY)
    target_link_libraries(${name} PRIVATE kinemo)
  endif()
  install(TARGETS ${name} DESTINATION ${CMAKE_INSTALL_LIBDIR}/halden/Components)
  set_property(GLOBAL APPEND PROPERTY KINEMO_PLUGINS ${name})
endfunction()

# resource_file(name OUTPUT SOURCE...): a target that makes a resource file. The sources are Python files, see
# resource_file.py, and what they read.
find_package(Python3 REQUIRED COMPONENTS Interpreter)
function(resource_file name output)
  set(script ${CMAKE_SOURCE_DIR}/cmake/resource_file.py)
  add_custom_command(OUTPUT ${output} COMMAND Python3::Interpreter ${script} ${output} ${ARGN}
                     DEPENDS ${script} ${ARGN} WORKING_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR} VERBATIM)
  add_custom_target(${name} ALL DEPENDS ${output})
endfunction()

# folder_tests([HOST_ONLY] [LIBRARIES ...] [NEEDS target ...] [ALONE filter] [PLUG_INS filter] [UNSANITIZED filter]): one
# test program of this folder's .cpp files, a CTest test for each case, labelled with the folders that it lies in. NEEDS:
# what a test only loads. Filters choose tests as --gtest_filter does:
#   ALONE        run while no others do, such as those with a display, whose programs wait for each other
#   PLUG_INS     are about a plug-in, and have the label `components` too
#   UNSANITIZED  do not run under the thread sanitizer, though their file starts threads: they go on in a copy of their
#                process, take minutes and have no second thread, or do what threads should not do with movies that they
#                share. All others in such files have the label `threads`.
function(folder_tests)
  cmake_parse_arguments(arg "HOST_ONLY" "ALONE;PLUG_INS;UNSANITIZED" "LIBRARIES;NEEDS" ${ARGN})
  get_filename_component(label ${CMAKE_CURRENT_SOURCE_DIR} NAME)
  set(name ${label}_tests)
  file(RELATIVE_PATH folders ${CMAKE_SOURCE_DIR}/tests ${CMAKE_CURRENT_SOURCE_DIR})
  string(REPLACE "/" ";" folders ${folders})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  add_executable(${name} ${sources})
  target_link_libraries(${name} PRIVATE kinemo_warnings test_support ${arg_LIBRARIES})
  target_precompile_headers(${name} REUSE_FROM test_support)
  if(NOT arg_HOST_ONLY)
    target_link_libraries(${name} PRIVATE kinemo_open)
    get_property(plugins GLOBAL PROPERTY KINEMO_PLUGINS)
    add_dependencies(${name} kinemo_resources ${plugins})
    if(TARGET desk)  # some show a film on a display
      add_dependencies(${name} desk)
    endif()
  endif()
  if(arg_NEEDS)
    add_dependencies(${name} ${arg_NEEDS})
  endif()
  list(GET folders 0 top)
  if(NOT top STREQUAL label)
    set_property(GLOBAL APPEND PROPERTY KINEMO_TESTS_BELOW_${top} ${name})
  endif()
  if(arg_PLUG_INS)
    set_property(GLOBAL APPEND PROPERTY KINEMO_PLUGIN_TESTS ${name})
  endif()
  gtest_discover_tests(${name} TEST_PREFIX "${label}." DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60)

  # CTest finds the tests when it runs, so it also has to be told then what they are.
  foreach(filter ALONE PLUG_INS UNSANITIZED)
    set(${filter} "-")
    if(arg_${filter})
      string(REPLACE "." "[.]" ${filter} "${arg_${filter}}")
      string(REPLACE "*" ".*" ${filter} "${${filter}}")
      string(REPLACE ":" "|" ${filter} "${${filter}}")
    endif()
  endforeach()
  set(labels ${CMAKE_CURRENT_BINARY_DIR}/labels.cmake)
  configure_file(${CMAKE_SOURCE_DIR}/cmake/labels.cmake.in ${labels} @ONLY)
  set_property(DIRECTORY APPEND PROPERTY TEST_INCLUDE_FILES ${labels})
endfunction()

# each_subfolder(): enters every folder below this one that has a CMakeLists.txt.
function(each_subfolder)
  file(GLOB lists CONFIGURE_DEPENDS */CMakeLists.txt)
  foreach(list ${lists})
    get_filename_component(folder ${list} DIRECTORY)
    add_subdirectory(${folder})
  endforeach()
endfunction()
