# The two platform libraries, the module and the reading program.

function(orvane_sources out folder)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${folder}/*.cpp)
  list(FILTER sources EXCLUDE REGEX "_test\\.cpp$")
  set(${out} ${sources} PARENT_SCOPE)
endfunction()

add_link_options(-Wl,--no-undefined)

orvane_sources(base_sources platform/base)
add_library(OrvaneBase SHARED ${base_sources})
target_include_directories(OrvaneBase PUBLIC ${PROJECT_SOURCE_DIR})
target_link_libraries(OrvaneBase PUBLIC Threads::Threads ${CMAKE_DL_LIBS})

orvane_sources(imaging_sources platform/imaging)
add_library(OrvaneImaging SHARED ${imaging_sources})
target_include_directories(OrvaneImaging SYSTEM PRIVATE ${OPENCV_INCLUDE})
target_link_libraries(OrvaneImaging
  PUBLIC OrvaneBase JsonCpp::JsonCpp
  PRIVATE opencv_core opencv_imgproc PNG::PNG JPEG::JPEG TIFF::TIFF ${CMAKE_DL_LIBS})

# Opened with the first model.
add_library(OrvaneNetworks SHARED ${PROJECT_SOURCE_DIR}/platform/networks/network_engine.cpp)
target_include_directories(OrvaneNetworks SYSTEM PRIVATE ${OPENCV_INCLUDE})
target_include_directories(OrvaneNetworks PRIVATE ${PROJECT_SOURCE_DIR})
target_link_libraries(OrvaneNetworks PRIVATE JsonCpp::JsonCpp opencv_core opencv_dnn)
add_dependencies(OrvaneImaging OrvaneNetworks)

# One set of objects for the module and its tests: hidden classes can't be reached through the module.
orvane_sources(module_sources src)
add_library(module_objects OBJECT ${module_sources})
target_include_directories(module_objects PUBLIC ${PROJECT_SOURCE_DIR}/src)
target_compile_options(module_objects PRIVATE -fvisibility=hidden -fvisibility-inlines-hidden)
target_link_libraries(module_objects PUBLIC OrvaneImaging)
set_source_files_properties(${PROJECT_SOURCE_DIR}/src/main/lvx_main/entry/module_exports.cpp
  PROPERTIES COMPILE_DEFINITIONS ORVANE_VERSION="${PROJECT_VERSION}.0")

# The reading program without its entry, for tests and measurements too.
set_property(DIRECTORY ${PROJECT_SOURCE_DIR} APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS
  ${PROJECT_SOURCE_DIR}/platform/host/default_template.json)
file(READ ${PROJECT_SOURCE_DIR}/platform/host/default_template.json ORVANE_DEFAULT_TEMPLATE)
configure_file(${PROJECT_SOURCE_DIR}/platform/host/default_template.cpp.in
  ${PROJECT_BINARY_DIR}/default_template.cpp @ONLY)
orvane_sources(host_sources platform/host)
list(FILTER host_sources EXCLUDE REGEX "/main\\.cpp$")
add_library(host_objects OBJECT ${host_sources} ${PROJECT_BINARY_DIR}/default_template.cpp)
target_include_directories(host_objects PUBLIC ${PROJECT_SOURCE_DIR}/src)
target_link_libraries(host_objects PUBLIC OrvaneImaging)

add_library(OrvaneBarcodeReader SHARED)
target_link_libraries(OrvaneBarcodeReader PRIVATE module_objects)

add_executable(orvane-read ${PROJECT_SOURCE_DIR}/platform/host/main.cpp)
target_link_libraries(orvane-read PRIVATE host_objects)
add_dependencies(orvane-read OrvaneBarcodeReader)
