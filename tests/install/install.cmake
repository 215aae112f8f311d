function(run)
  execute_process(COMMAND ${ARGV} RESULT_VARIABLE result OUTPUT_VARIABLE text ERROR_VARIABLE text)
  if(NOT result EQUAL 0)
    message(FATAL_ERROR "${ARGV}\n${text}")
  endif()
  set(text "${text}" PARENT_SCOPE)
endfunction()

set(root ${BUILD}/install-test)
file(REMOVE_RECURSE ${root})
run(${CMAKE_COMMAND} --install ${BUILD} --prefix ${root}/first)
# The installed tree works wherever it is moved to.
file(RENAME ${root}/first ${root}/moved)

# The program is the one that the README shows, and plays an empty movie.
file(READ ${CLIENT}/../../../README.md readme)
string(REGEX MATCH "```cpp\n([^`]*)```" found "${readme}")
set(program ${root}/program.cpp)
file(WRITE ${program} "${CMAKE_MATCH_1}")
set(movie ${root}/empty.mov)
file(COPY_FILE ${CLIENT}/empty.mov ${movie})

run(${CMAKE_COMMAND} -S ${CLIENT} -B ${root}/client -DCMAKE_PREFIX_PATH=${root}/moved
    -DPROGRAM=${program} -DMOVIE=${movie}
    -DCMAKE_TOOLCHAIN_FILE=${TOOLCHAIN} -DCMAKE_CXX_COMPILER=${CXX})
run(${CMAKE_COMMAND} --build ${root}/client)
run(${CMAKE_COMMAND} --build ${root}/client --target run)

if(NOT TOOLCHAIN)
  file(GLOB_RECURSE package ${root}/moved/*/kinemo.pc)
  get_filename_component(folder ${package} DIRECTORY)
  run(${CMAKE_COMMAND} -E env PKG_CONFIG_PATH=${folder} pkg-config --cflags --libs kinemo)
  separate_arguments(flags UNIX_COMMAND "${text}")
  get_filename_component(libraries ${folder} DIRECTORY)
  run(${CXX} -std=c++20 ${program} -o ${root}/by-pkg-config ${flags} -Wl,-rpath,${libraries})
  run(${root}/by-pkg-config ${movie})
endif()
file(REMOVE_RECURSE ${root})
