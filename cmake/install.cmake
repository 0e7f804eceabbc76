# What a host gets: all layers in one library, and the headers that need only the standard library.
include(GNUInstallDirs)

set(layers proto_pblite protos platform syncer_core syncer_app desktop_win_application)
list(TRANSFORM layers REPLACE ".+" "$<TARGET_OBJECTS:\\0>" OUTPUT_VARIABLE objects)
add_library(workspace_engine STATIC ${objects})
target_compile_features(workspace_engine INTERFACE cxx_std_17)
target_link_libraries(workspace_engine PRIVATE
  protobuf::libprotobuf leveldb::leveldb re2 CURL::libcurl ZLIB::ZLIB Threads::Threads)
target_sources(workspace_engine INTERFACE FILE_SET HEADERS FILES
  desktop/win/application/application_bridge.h
  desktop/win/application/crash.h
  desktop/win/application/device_version.h
  desktop/win/application/native_bridge.h
  platform/folders.h)

set(package ${CMAKE_INSTALL_LIBDIR}/cmake/workspace_engine)
install(TARGETS workspace_engine EXPORT workspace_engine-targets
        FILE_SET HEADERS DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/workspace_engine)
install(EXPORT workspace_engine-targets DESTINATION ${package})
install(FILES cmake/workspace_engine-config.cmake DESTINATION ${package})

# For the authors of pages, and of a service.
install(DIRECTORY proto/ DESTINATION ${CMAKE_INSTALL_DATADIR}/workspace_engine/proto
        FILES_MATCHING PATTERN "*.proto" PATTERN pblite EXCLUDE)
