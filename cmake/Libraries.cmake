# Everything from outside comes from Debian's packages (packages.txt, packages-tests.txt).

find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
if(TESTS)
    find_package(GTest REQUIRED)
    find_package(benchmark REQUIRED)
    find_library(GEOS geos_c REQUIRED) # judges drawings, in tests alone
endif()
pkg_check_modules(OUTSIDE REQUIRED IMPORTED_TARGET
    egl glesv2 glu sdl2 openxr libpng libjpeg freetype2 harfbuzz bullet libcurl openssl icu-uc icu-i18n
    fmt zlib libzip opus speexdsp libavformat libavcodec libavutil libswscale)
pkg_check_modules(XML REQUIRED libxml-2.0)

add_library(outside INTERFACE)
target_link_libraries(outside INTERFACE PkgConfig::OUTSIDE Threads::Threads backtrace dl
    ${XML_LINK_LIBRARIES})
# Its headers need a folder of their own, which one source needs.
set_source_files_properties(src/vrui/HtmlToRichText.cpp PROPERTIES
    INCLUDE_DIRECTORIES "${XML_INCLUDE_DIRS}")

# SDL asks for -D_REENTRANT, which glibc no longer looks at, but which keeps the compiler cache from
# using the precompiled header. Curl names Kerberos' folder, which nothing here needs; CMake 3.31
# forgets it in the second run, and all would be built again.
get_target_property(folders PkgConfig::OUTSIDE INTERFACE_INCLUDE_DIRECTORIES)
list(FILTER folders EXCLUDE REGEX krb5)
set_target_properties(PkgConfig::OUTSIDE PROPERTIES INTERFACE_COMPILE_OPTIONS ""
    INTERFACE_INCLUDE_DIRECTORIES "${folders}")
