# Tests lie beside what they test, as NAME_test.cpp; each folder below is one test program.

find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)
include(GoogleTest)
enable_testing()

file(GLOB testing_sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/testing/*.cpp)
list(FILTER testing_sources EXCLUDE REGEX "_test\\.cpp$")
add_library(orvane_testing STATIC ${testing_sources})
target_include_directories(orvane_testing PUBLIC ${PROJECT_SOURCE_DIR} PRIVATE ${PROJECT_SOURCE_DIR}/src)
target_include_directories(orvane_testing SYSTEM PUBLIC ${OPENCV_INCLUDE})
target_link_libraries(orvane_testing PUBLIC OrvaneImaging opencv_core opencv_imgproc PNG::PNG JPEG::JPEG TIFF::TIFF)

# Only where it is used: a compiler cache can't share objects between checkouts whose paths are compiled in.
set_source_files_properties(${PROJECT_SOURCE_DIR}/src/main/lvx_main/entry/template_fuzz_test.cpp PROPERTIES
  COMPILE_DEFINITIONS ORVANE_SOURCE_FOLDER="${PROJECT_SOURCE_DIR}")

# Tests whose names begin with Slow take nearly all of the time: ctest -LE slow leaves them out. What a page costs is
# measured alone, when no other test is running.
set(slow_tests "Slow*:*.Slow*:*/Slow*")
set(cost_tests "SlowDecoyPages*")
function(discover_labelled_tests program label filter)
  # OpenCV's own threads look like races, because they are built without the sanitizer.
  gtest_discover_tests(${program} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60 TEST_FILTER "${filter}" NO_PRETTY_VALUES
    PROPERTIES LABELS ${label} TIMEOUT 900 ${ARGN}
    ENVIRONMENT "TSAN_OPTIONS=suppressions=${PROJECT_SOURCE_DIR}/testing/thread_sanitizer.txt")
endfunction()

function(orvane_test_program name)
  set(sources)
  foreach(folder ${ARGN})
    file(GLOB_RECURSE found CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${folder}/*_test.cpp)
    list(APPEND sources ${found})
  endforeach()
  if(NOT sources)
    return()
  endif()
  add_executable(${name} ${sources})
  target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/src)
  target_link_libraries(${name} PRIVATE orvane_testing OrvaneImaging GTest::gtest GTest::gtest_main)
  if(NOT name MATCHES "^platform")
    target_link_libraries(${name} PRIVATE module_objects)
  endif()
  discover_labelled_tests(${name} fast "-${slow_tests}")
  discover_labelled_tests(${name} slow "${slow_tests}-${cost_tests}")
endfunction()

orvane_test_program(platform_base_tests platform/base)
orvane_test_program(platform_imaging_tests platform/imaging)
orvane_test_program(platform_host_tests platform/host)
add_dependencies(platform_host_tests orvane-read)
target_link_libraries(platform_host_tests PRIVATE OrvaneBarcodeReader)
orvane_test_program(settings_tests src/settings)
orvane_test_program(pipeline_tests src/pipeline)
orvane_test_program(localization_tests src/localization)
orvane_test_program(decode_tests src/decode)
orvane_test_program(oned_tests src/oned)
orvane_test_program(matrix_tests src/matrix)
orvane_test_program(pdf417_tests src/pdf417)
orvane_test_program(deblur_tests src/deblur)
orvane_test_program(dpm_tests src/dpm)
orvane_test_program(deformation_tests src/deformation)
orvane_test_program(entry_tests src/main/lvx_main)
orvane_test_program(matrixcore_tests src/main/lvx_img_readbarcode)
orvane_test_program(bounds_tests src/main/lvx_barcodezoneformatdetection src/main/lvx_pdf417_barcodezoneformatdetection)
orvane_test_program(reading_tests testing)
target_link_libraries(reading_tests PRIVATE host_objects)
discover_labelled_tests(reading_tests slow "${cost_tests}" RUN_SERIAL TRUE)

# What reading costs; run it by hand.
add_executable(road_bench ${PROJECT_SOURCE_DIR}/bench/road_bench.cpp)
target_link_libraries(road_bench PRIVATE orvane_testing benchmark::benchmark)
add_executable(page_bench ${PROJECT_SOURCE_DIR}/bench/page_bench.cpp)
target_link_libraries(page_bench PRIVATE orvane_testing host_objects module_objects)

# A sanitizer's libraries would have to be linked to the application too.
if(NOT ORVANE_SANITIZE)
  add_test(NAME Package.AnApplicationReadsWithIt COMMAND ${CMAKE_COMMAND} -D BUILD=${PROJECT_BINARY_DIR}
    -D EXAMPLE=${PROJECT_SOURCE_DIR}/examples/read_one -P ${PROJECT_SOURCE_DIR}/cmake/package_test.cmake)
endif()
