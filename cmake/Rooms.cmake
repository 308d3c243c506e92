# A room is a folder under src/: one static library, one test program, one folder of content.
# Rooms are linked whole, since many of their source files do nothing but register a class.
#
# Sources are found by name, so a new file needs no change here.

define_property(GLOBAL PROPERTY ROOMS)

function(whole target)
    foreach(library ${ARGN})
        target_link_libraries(${target} PUBLIC "$<LINK_LIBRARY:WHOLE_ARCHIVE,${library}>")
    endforeach()
endfunction()

# The library name of a room: tools/framework becomes tools_framework.
function(room_library name out)
    string(REPLACE "/" "_" library ${name})
    set(${out} ${library} PARENT_SCOPE)
endfunction()

function(room name)
    cmake_parse_arguments(ROOM "" "" "NEEDS" ${ARGN})
    string(JOIN " " line ${name} ${ROOM_NEEDS})
    set_property(GLOBAL APPEND_STRING PROPERTY FLOOR_PLAN "${line}\n") # for tests/style/rooms.py
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/${name}/*.cpp)
    list(FILTER sources EXCLUDE REGEX "/main[^/]*\\.cpp$")
    room_library(${name} library)
    set(needs)
    foreach(need ${ROOM_NEEDS})
        room_library(${need} need_library)
        get_property(resolved GLOBAL PROPERTY ROOM_${need_library})
        list(APPEND needs ${resolved})
    endforeach()
    add_library(${library} STATIC ${sources})
    target_link_libraries(${library} PUBLIC flags outside)
    target_precompile_headers(${library} REUSE_FROM pch)
    whole(${library} ${needs})
    set(provided ${library})

    file(GLOB_RECURSE content CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/content/${name}/*.cpp)
    if(content)
        add_library(content_${library} STATIC ${content})
        target_include_directories(content_${library} PUBLIC ${CMAKE_SOURCE_DIR})
        target_precompile_headers(content_${library} REUSE_FROM pch)
        # Whoever links the content links its room, too. Said twice, it would be linked in twice.
        target_link_libraries(content_${library} PUBLIC flags outside)
        list(APPEND provided content_${library})
    endif()
    set_property(GLOBAL PROPERTY ROOM_${library} ${provided})
    set_property(GLOBAL APPEND PROPERTY ROOMS ${name})
endfunction()

function(test_program program folder)
    file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.cpp)
    set(benches ${sources})
    set(helpers ${sources}) # which both use
    list(FILTER sources EXCLUDE REGEX "_bench\\.cpp$")
    list(FILTER benches INCLUDE REGEX "_bench\\.cpp$")
    list(FILTER helpers EXCLUDE REGEX "_(test|bench)\\.cpp$")
    if(sources)
        add_executable(test_${program} ${sources} ${CMAKE_SOURCE_DIR}/tests/EndOfProgram.cpp
            ${CMAKE_SOURCE_DIR}/tests/Checkers.cpp)
        target_include_directories(test_${program} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
        target_precompile_headers(test_${program} REUSE_FROM pch_tests)
        # EXPECT_… after an if without braces; the compiler no longer knows that it comes from a library.
        target_compile_options(test_${program} PRIVATE -Wno-dangling-else)
        whole(test_${program} ${ARGN})
        target_link_libraries(test_${program} PRIVATE GTest::gmock GTest::gtest GTest::gtest_main)
        if(NOT program MATCHES "^(engine_|core)")
            target_link_libraries(test_${program} PRIVATE peers) # the scripted desktop
        endif()
        if(program STREQUAL "standalone")
            target_link_libraries(test_${program} PRIVATE ${GEOS})
        endif()
        gtest_discover_tests(test_${program} TEST_PREFIX "${program}." DISCOVERY_TIMEOUT 60
            PROPERTIES TIMEOUT 300 LABELS ${program})
    endif()
    if(benches)
        add_executable(bench_${program} EXCLUDE_FROM_ALL ${benches} ${helpers})
        target_include_directories(bench_${program} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
        target_precompile_headers(bench_${program} REUSE_FROM pch)
        whole(bench_${program} ${ARGN})
        target_link_libraries(bench_${program} PRIVATE peers GTest::gmock GTest::gtest benchmark::benchmark benchmark::benchmark_main)
        if(program STREQUAL "standalone")
            target_link_libraries(bench_${program} PRIVATE ${GEOS})
        endif()
    endif()
endfunction()

# tests/ mirrors the rooms; the engine has a test program for each of its folders.
function(room_tests)
    get_property(floor_plan GLOBAL PROPERTY FLOOR_PLAN)
    file(WRITE ${CMAKE_BINARY_DIR}/rooms.txt ${floor_plan})
    add_test(NAME style.rooms WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}
        COMMAND python3 tests/style/rooms.py ${CMAKE_BINARY_DIR}/rooms.txt)

    include(GoogleTest)
    get_property(rooms GLOBAL PROPERTY ROOMS)
    foreach(name ${rooms})
        room_library(${name} library)
        get_property(provided GLOBAL PROPERTY ROOM_${library})
        if(name STREQUAL "engine")
            file(GLOB folders CONFIGURE_DEPENDS LIST_DIRECTORIES true ${CMAKE_SOURCE_DIR}/tests/engine/*)
            foreach(folder ${folders})
                if(IS_DIRECTORY ${folder})
                    get_filename_component(part ${folder} NAME)
                    test_program(engine_${part} ${folder} ${provided})
                endif()
            endforeach()
        endif()
        test_program(${library} ${CMAKE_SOURCE_DIR}/tests/${name} ${provided})
    endforeach()
endfunction()

# quorvane and quorvane-stage are the same program; the second replaces clock, device and window.
function(programs)
    get_property(everything GLOBAL PROPERTY ROOM_app) # the app needs all other rooms
    file(GLOB scenes CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/content/*.cpp)
    add_executable(quorvane src/app/main.cpp ${scenes})
    file(GLOB toys CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/toys/*.cpp)
    add_executable(quorvane-stage src/app/main_stage.cpp ${scenes} ${toys}
        ${CMAKE_SOURCE_DIR}/tests/Checkers.cpp)
    target_include_directories(quorvane-stage PRIVATE ${CMAKE_SOURCE_DIR}/tests)
    foreach(program quorvane quorvane-stage)
        target_include_directories(${program} PRIVATE ${CMAKE_SOURCE_DIR})
        target_precompile_headers(${program} REUSE_FROM pch)
        whole(${program} ${everything})
        set_target_properties(${program} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR})
    endforeach()

    if(NOT TESTS)
        return()
    endif()
    # tests/stage drives the second one from outside.
    test_program(stage ${CMAKE_SOURCE_DIR}/tests/stage ${everything})
    foreach(driver test_stage bench_stage)
        add_dependencies(${driver} quorvane-stage)
        target_compile_definitions(${driver} PRIVATE STAGE_PROGRAM="$<TARGET_FILE:quorvane-stage>")
    endforeach()
endfunction()
