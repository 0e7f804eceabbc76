# Read by a host's find_package(workspace_engine). The library is static, so the host's program also
# links what it uses.
include(CMakeFindDependencyMacro)
find_dependency(Protobuf)
find_dependency(leveldb)
find_dependency(CURL)
find_dependency(ZLIB)
find_dependency(Threads)

include(${CMAKE_CURRENT_LIST_DIR}/workspace_engine-targets.cmake)
