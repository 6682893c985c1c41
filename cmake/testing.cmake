find_package(GTest REQUIRED)
include(GoogleTest)

# One program for each folder of tests. THREADED names the tests that start threads, as patterns of --gtest_filter: the
# thread sanitizer runs them too, and would find nothing in the others.
function(daxel_add_tests name)
    cmake_parse_arguments(arg "" "" "THREADED;SOURCES;LIBRARIES" ${ARGN})
    add_executable(${name} ${arg_SOURCES})
    target_link_libraries(${name} PRIVATE ${arg_LIBRARIES} GTest::gmock GTest::gtest_main)
    target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/tests)
    target_compile_definitions(${name} PRIVATE TEST_DATA_FOLDER="${PROJECT_SOURCE_DIR}/tests/data")
    set(selection)
    if(DAXEL_SANITIZERS STREQUAL thread)
        if(NOT arg_THREADED)
            return()
        endif()
        set_property(GLOBAL APPEND PROPERTY DAXEL_THREADED_TESTS ${name})
        list(JOIN arg_THREADED ":" patterns)
        set(selection TEST_FILTER "${patterns}")
    endif()
    # Beside other work, a sanitized program takes longer than the usual five seconds to list its tests.
    gtest_discover_tests(${name} ${selection} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60
                         PROPERTIES LABELS cpp TIMEOUT 300)
endfunction()
