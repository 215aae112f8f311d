# Runs a command; after a failure the test ends, unless ALLOW_FAILURE is set.
function(run)
  execute_process(COMMAND ${ARGV} RESULT_VARIABLE result OUTPUT_VARIABLE text ERROR_VARIABLE text)
  if(NOT result EQUAL 0 AND NOT ALLOW_FAILURE)
    message(FATAL_ERROR "${ARGV}\n${text}")
  endif()
  set(text "${text}" PARENT_SCOPE)
endfunction()

function(expect part)
  string(FIND "${text}" "${part}" place)
  if(place EQUAL -1)
    message(FATAL_ERROR "\"${part}\" is missing in:\n${text}")
  endif()
endfunction()

set(root "${BUILD}/install test")
file(REMOVE_RECURSE ${root})
run(${CMAKE_COMMAND} --install ${BUILD} --prefix ${root}/first)
# The installed tree works wherever it is moved to.
file(RENAME ${root}/first ${root}/moved)
file(GLOB_RECURSE package ${root}/moved/*/kinemo.pc)
get_filename_component(folder ${package} DIRECTORY)
get_filename_component(libraries ${folder} DIRECTORY)

# The README shows the first example.
file(READ ${EXAMPLES}/play/main.cpp text)
set(example "${text}")
file(READ ${EXAMPLES}/../README.md text)
expect("${example}")
file(WRITE ${root}/own/main.cpp "${example}")

function(build name compiler)
  run(${CMAKE_COMMAND} -G ${GENERATOR} -S ${CLIENT} -B ${root}/${name} -DCMAKE_CXX_COMPILER=${compiler}
      -DEXAMPLES=${EXAMPLES} -DCOMPONENTS=${libraries}/halden/Components -DCMAKE_TOOLCHAIN_FILE=${TOOLCHAIN}
      ${ARGN})
  run(${CMAKE_COMMAND} --build ${root}/${name} --parallel)
endfunction()

build(package ${CXX} -DCMAKE_PREFIX_PATH=${root}/moved)
run(${CMAKE_COMMAND} --build ${root}/package --target run)
expect("chapter  Evening, at 1.0 seconds")
expect("title    Ein Tag de")
expect("track    Text, 4 samples")  # the subtitles, and the time before each
expect("1.0 of 2.0 seconds")
set(ALLOW_FAILURE TRUE)
run(${CMAKE_COMMAND} --build ${root}/package --target fail)
unset(ALLOW_FAILURE)
expect("was not found")

if(NOT TOOLCHAIN)
  set(ENV{PKG_CONFIG_PATH} ${folder})
  find_program(CLANG clang++)
  if(NOT CLANG)  # a bare system has the build's own compiler alone
    set(CLANG "")
  endif()
  foreach(compiler ${CXX} ${CLANG})
    get_filename_component(name ${compiler} NAME)
    run(sh -c "cd '${root}/own' && eval ${compiler} -std=c++20 main.cpp -o play $(pkg-config --cflags --libs kinemo) \
               -Wall -Wextra -Wpedantic -Werror")
    build(${name} ${compiler} -DWITH_PKG_CONFIG=ON -DCMAKE_CXX_STANDARD=23)
  endforeach()
  if(CLANG)
    build(clang ${CLANG} -DCMAKE_PREFIX_PATH=${root}/moved -DCMAKE_CXX_STANDARD=23)
  endif()
endif()
file(REMOVE_RECURSE ${root})
