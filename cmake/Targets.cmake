# Functions that declare libraries, programs and tests. They find their source files themselves.

# The standard headers dominate the compile time of most files. Unity builds read them only once
# per batch and need no precompiled header, but include the same headers, so that whatever compiles
# with one preset does with all.
set(standard_headers
    <algorithm> <array> <atomic> <chrono> <condition_variable> <deque> <functional> <map> <memory>
    <mutex> <optional> <ranges> <set> <shared_mutex> <span> <string> <thread> <unordered_map>
    <unordered_set> <variant> <vector>)

# add_precompiled_header(NAME HEADERS header... [LIBRARIES library...])
#
# NAME.h has the same headers for unity builds. They cannot include CMake's own file, because the
# compiler would find the precompiled header beside it, even half written.
function(add_precompiled_header name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "HEADERS;LIBRARIES")
    set(source ${CMAKE_CURRENT_BINARY_DIR}/${name}.cpp)
    file(CONFIGURE OUTPUT ${source} CONTENT "")
    list(TRANSFORM arg_HEADERS PREPEND "#include " OUTPUT_VARIABLE includes)
    list(JOIN includes "\n" includes)
    file(CONFIGURE OUTPUT ${CMAKE_CURRENT_BINARY_DIR}/${name}.h CONTENT "${includes}\n" @ONLY)
    add_library(${name} OBJECT EXCLUDE_FROM_ALL ${source})
    target_link_libraries(${name} PRIVATE ${arg_LIBRARIES})
    target_precompile_headers(${name} PRIVATE ${arg_HEADERS})
endfunction()

function(use_precompiled_header target header)
    get_target_property(joined ${target} UNITY_BUILD)
    if(joined)
        get_target_property(directory ${header} BINARY_DIR)
        target_compile_options(${target} PRIVATE "SHELL:-include \"${directory}/${header}.h\"")
    else()
        target_precompile_headers(${target} REUSE_FROM ${header})
    endif()
endfunction()

# add_shared_library(NAME HEADERS directory [PRECOMPILED header])
#
# Builds the sources below the current directory. The public headers are in include/<directory>.
function(add_shared_library name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "HEADERS;PRECOMPILED" "")
    if(NOT arg_PRECOMPILED)
        set(arg_PRECOMPILED standard_pch)
    endif()
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
    file(GLOB_RECURSE headers CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/include/${arg_HEADERS}/*.h)

    add_library(${name} SHARED ${sources})
    target_sources(${name} PUBLIC
        FILE_SET HEADERS BASE_DIRS ${PROJECT_SOURCE_DIR}/include FILES ${headers})
    target_include_directories(${name} PRIVATE .)
    set_target_properties(${name} PROPERTIES DEFINE_SYMBOL "")
    use_precompiled_header(${name} ${arg_PRECOMPILED})

    # A program may call nothing in a library and still need its static initialisers.
    target_link_options(${name} INTERFACE -Wl,--no-as-needed)
    install(TARGETS ${name} LIBRARY DESTINATION lib FILE_SET HEADERS)
endfunction()

# add_program(NAME [SEPARATE] [LIBRARIES library...] [PRECOMPILED header])
#
# Builds the sources below the current directory into bin/NAME. Everything except main.cpp, which
# defines the application object, is also the library NAME_code, for tests and benchmarks. Unity
# builds do not join the sources of a SEPARATE program, so several files may have the same private
# names.
function(add_program name)
    cmake_parse_arguments(PARSE_ARGV 1 arg SEPARATE PRECOMPILED LIBRARIES)
    if(NOT arg_PRECOMPILED)
        set(arg_PRECOMPILED standard_pch)
    endif()
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
    list(REMOVE_ITEM sources ${CMAKE_CURRENT_SOURCE_DIR}/main.cpp)

    add_library(${name}_code OBJECT ${sources})
    target_include_directories(${name}_code PUBLIC .)
    target_link_libraries(${name}_code PUBLIC plonixlib ${arg_LIBRARIES})
    if(arg_SEPARATE)
        set_target_properties(${name}_code PROPERTIES UNITY_BUILD OFF)
    endif()
    use_precompiled_header(${name}_code ${arg_PRECOMPILED})

    add_executable(${name} main.cpp)
    target_link_libraries(${name} PRIVATE ${name}_code)
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bin)
    install(TARGETS ${name})
endfunction()

# add_test_directory(DIRECTORY [DISPLAY] LIBRARIES library... [NEEDS target...]
#     [SINGLE_THREADED name...] [ONLY name...])
#
# Each DIRECTORY/NAME_test.cpp is the program NAME_test, whose tests are called "NAME.*". Each
# DIRECTORY/programs/NAME.cpp is a program that tests start; NEEDS names other such programs.
# DISPLAY is for tests with windows, which include "support/gui.h".
#
# By default, sanitizer builds instead compile the whole directory into one program, which is
# several times faster. Its tests are called "all.DIRECTORY.*". ThreadSanitizer skips the
# SINGLE_THREADED files. ONLY leaves out all other files.
function(add_test_directory directory)
    cmake_parse_arguments(PARSE_ARGV 1 arg DISPLAY "" "LIBRARIES;NEEDS;SINGLE_THREADED;ONLY")

    file(GLOB programs CONFIGURE_DEPENDS ${directory}/programs/*.cpp)
    foreach(source IN LISTS programs)
        cmake_path(GET source STEM name)
        add_executable(${name}_program ${source})
        set_target_properties(${name}_program PROPERTIES
            OUTPUT_NAME ${name} RUNTIME_OUTPUT_DIRECTORY ${CMAKE_CURRENT_BINARY_DIR}/programs)
        target_link_libraries(${name}_program PRIVATE ${arg_LIBRARIES})
        list(APPEND arg_NEEDS ${name}_program)
    endforeach()

    file(GLOB sources CONFIGURE_DEPENDS ${directory}/*_test.cpp)
    if(arg_ONLY)
        list(JOIN arg_ONLY | names)
        list(FILTER sources INCLUDE REGEX "/(${names})_test.cpp$")
    endif()
    foreach(source IN LISTS sources)
        cmake_path(GET source STEM target)
        string(REGEX REPLACE "_test$" "" name ${target})
        add_test_program(${target} ${name}. ${source})
        set_target_properties(${target} PROPERTIES EXCLUDE_FROM_ALL "$<BOOL:${CMAKE_UNITY_BUILD}>")
        if(name IN_LIST arg_SINGLE_THREADED AND CMAKE_CXX_FLAGS_DEBUG MATCHES "sanitize=thread")
            list(REMOVE_ITEM sources ${source})
        endif()
    endforeach()
    if(CMAKE_UNITY_BUILD AND sources)
        add_test_program(${directory}_tests all.${directory}. ${sources})
    endif()
endfunction()

# A step of add_test_directory, whose arguments it reads.
function(add_test_program target prefix)
    add_executable(${target} ${ARGN})
    set_target_properties(${target} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${directory})
    target_link_libraries(${target} PRIVATE test_support ${arg_LIBRARIES})
    target_compile_options(${target} PRIVATE -O0)
    # Each test is a process, and relocating a large program would take longer than most tests.
    target_link_options(${target} PRIVATE -no-pie)
    if(arg_DISPLAY)
        set_target_properties(${target} PROPERTIES UNITY_BUILD OFF) # like the programs they test
        use_precompiled_header(${target} wx_test_pch)
    else()
        use_precompiled_header(${target} test_pch)
    endif()
    if(arg_NEEDS)
        add_dependencies(${target} ${arg_NEEDS})
    endif()
    gtest_discover_tests(${target}
        TEST_PREFIX ${prefix} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60 PROPERTIES TIMEOUT 300)
endfunction()
