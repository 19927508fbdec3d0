# What an application needs that reads barcodes: libraries, program, headers, default settings and a CMake package.

include(GNUInstallDirs)
include(CMakePackageConfigHelpers)
set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/OrvaneBarcodeReader)
set(header_folder ${CMAKE_INSTALL_INCLUDEDIR}/OrvaneBarcodeReader)
set(settings_folder ${CMAKE_INSTALL_DATADIR}/OrvaneBarcodeReader)

install(TARGETS OrvaneBarcodeReader OrvaneImaging OrvaneBase OrvaneNetworks LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR})
install(TARGETS orvane-read RUNTIME DESTINATION ${CMAKE_INSTALL_BINDIR})

# Below one folder, so that they find each other by the same paths as in the sources.
foreach(header
    src/barcode_reader.h
    src/main/lvx_main/entry/legacy_reader.h
    src/main/lvx_main/entry/text_result.h
    src/main/lvx_main/entry/public/barcode_details.h
    src/main/lvx_main/entry/public/export_macro.h
    platform/base/errorcodes.h
    platform/base/exported.h
    platform/base/ovobjectbase.h
    platform/imaging/image_data.h)
  get_filename_component(folder ${header} DIRECTORY)
  string(REGEX REPLACE "^src/?" "" folder "${folder}")
  install(FILES ${PROJECT_SOURCE_DIR}/${header} DESTINATION ${header_folder}/${folder})
endforeach()
install(FILES ${PROJECT_SOURCE_DIR}/platform/host/default_template.json DESTINATION ${settings_folder}
  RENAME default_settings.json)

configure_package_config_file(${PROJECT_SOURCE_DIR}/cmake/package_config.cmake.in
  ${PROJECT_BINARY_DIR}/OrvaneBarcodeReaderConfig.cmake
  INSTALL_DESTINATION ${package_folder}
  PATH_VARS header_folder settings_folder CMAKE_INSTALL_LIBDIR)
write_basic_package_version_file(${PROJECT_BINARY_DIR}/OrvaneBarcodeReaderConfigVersion.cmake
  COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/OrvaneBarcodeReaderConfig.cmake
  ${PROJECT_BINARY_DIR}/OrvaneBarcodeReaderConfigVersion.cmake DESTINATION ${package_folder})
