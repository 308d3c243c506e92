# Flags for everything that is ours, the precompiled header, and the compiler cache.

set(CHECKS "" CACHE STRING "empty, address or thread: which checkers to build with")

add_library(flags INTERFACE)
target_include_directories(flags INTERFACE ${CMAKE_SOURCE_DIR}/src)
target_compile_definitions(flags INTERFACE GLM_FORCE_LEFT_HANDED GLM_FORCE_CTOR_INIT)
target_compile_options(flags INTERFACE -Wall -Wextra -Wno-missing-field-initializers
    -Wno-unused-parameter -ffp-contract=off
    -ffile-prefix-map=${CMAKE_SOURCE_DIR}/=)

if(CHECKS STREQUAL "address")
    # GCC 12 takes what this checker adds for reads of values that nobody has set.
    target_compile_options(flags INTERFACE -fsanitize=address,undefined -fno-sanitize-recover=undefined -fno-omit-frame-pointer
        -Wno-maybe-uninitialized)
    target_link_options(flags INTERFACE -fsanitize=address,undefined)
elseif(CHECKS STREQUAL "thread")
    target_compile_options(flags INTERFACE -fsanitize=thread -Wno-tsan)
    target_link_options(flags INTERFACE -fsanitize=thread)
endif()
if(CMAKE_BUILD_TYPE STREQUAL "Release")
    # GCC 12 to 14 raise false alarms where they have merged the library's own functions; true ones
    # are left to the address checker.
    target_compile_options(flags INTERFACE -Wno-array-bounds -Wno-free-nonheap-object
        -Wno-maybe-uninitialized -Wno-stringop-overflow)
else()
    target_compile_definitions(flags INTERFACE _GLIBCXX_ASSERTIONS)
endif()

# Linking is a good part of each build, and mold takes a quarter of the usual linker's time.
include(CheckLinkerFlag)
check_linker_flag(CXX -fuse-ld=mold HAS_MOLD)
if(HAS_MOLD)
    target_link_options(flags INTERFACE -fuse-ld=mold)
endif()

# Debug information for all of Beast's templates would make the library three times as large.
set_source_files_properties(src/engine/platform/WebSocket.cpp PROPERTIES COMPILE_OPTIONS -g0)
# It loads a shared_ptr atomically in the old way, since the headset's library lacks the new one.
set_source_files_properties(src/geometry/AbstractGeometry.cpp PROPERTIES
    COMPILE_OPTIONS -Wno-deprecated-declarations)

add_library(pch OBJECT cmake/pch.cpp)
target_link_libraries(pch PUBLIC flags outside)
target_precompile_headers(pch PRIVATE ${CMAKE_SOURCE_DIR}/src/engine/Pch.h)
if(TESTS) # the same and the test library, which takes a second to read
    add_library(pch_tests OBJECT cmake/pch.cpp)
    target_link_libraries(pch_tests PUBLIC flags outside GTest::gmock)
    target_precompile_headers(pch_tests PRIVATE ${CMAKE_SOURCE_DIR}/src/engine/Pch.h <gmock/gmock.h>
        <gtest/gtest.h>)
endif()

find_program(CCACHE ccache)
if(CCACHE)
    # A precompiled header differs in every folder that it is built in, though it says the same.
    # The cache therefore compares this checksum of what went into it.
    file(READ src/engine/Pch.h pch_text)
    string(SHA256 pch_sum "${pch_text} ${CMAKE_CXX_COMPILER_VERSION} ${CMAKE_BUILD_TYPE} ${CHECKS}")
    foreach(header pch pch_tests)
        file(WRITE ${CMAKE_BINARY_DIR}/CMakeFiles/${header}.dir/cmake_pch.hxx.gch.sum "${header} ${pch_sum}")
    endforeach()
    set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
        CCACHE_PCH_EXTSUM=1
        CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime ${CCACHE})
endif()
