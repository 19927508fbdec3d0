# Installs the build, builds an application against the package alone, and has it read a picture.
# cmake -D BUILD=FOLDER -D EXAMPLE=FOLDER -P package_test.cmake

set(work ${BUILD}/package_test)
file(REMOVE_RECURSE ${work})
file(MAKE_DIRECTORY ${work})

function(run)
  execute_process(COMMAND ${ARGN} RESULT_VARIABLE code OUTPUT_VARIABLE output ERROR_VARIABLE output)
  if(NOT code EQUAL 0)
    message(FATAL_ERROR "${ARGN}: ${code}\n${output}")
  endif()
  set(output "${output}" PARENT_SCOPE)
endfunction()

run(${CMAKE_COMMAND} --install ${BUILD} --prefix ${work}/installed)
run(${CMAKE_COMMAND} -S ${EXAMPLE} -B ${work}/example -D CMAKE_PREFIX_PATH=${work}/installed
  -D CMAKE_BUILD_TYPE=Release)
run(${CMAKE_COMMAND} --build ${work}/example)
run(zint -b 58 -w 4 --vwhitesp=4 --scale=2 -d "from the package" -o ${work}/picture.png)

file(GLOB_RECURSE settings ${work}/installed/*/default_settings.json)
run(${work}/example/read_one ${settings} ${work}/picture.png)
if(NOT output STREQUAL "QR_CODE from the package\n")
  message(FATAL_ERROR "The application printed: ${output}")
endif()
run(${work}/installed/bin/orvane-read ${work}/picture.png)
if(NOT output MATCHES "from the package\n$")
  message(FATAL_ERROR "The installed program printed: ${output}")
endif()
