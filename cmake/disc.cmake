# What a patient disc carries beside the images: cmake --install build/release --component disc --prefix FOLDER
# The computer that it is put into needs no Qt. The C and C++ libraries are its own: those of the graphics driver
# need them as new as they are.

set(CMAKE_INSTALL_MESSAGE NEVER)
set(KORVU_PLUGINS ${QT6_INSTALL_PREFIX}/${QT6_INSTALL_PLUGINS})
set(KORVU_DISC_PLUGINS platforms/libqxcb.so iconengines/libqsvgicon.so imageformats/libqjpeg.so)

foreach(target korvu-workstation Olvendo)
    target_link_options(${target} PRIVATE -Wl,--disable-new-dtags) # the libraries find each other there, too
endforeach()
set_target_properties(korvu-workstation PROPERTIES INSTALL_RPATH "$ORIGIN/lib")
set_target_properties(Olvendo PROPERTIES INSTALL_RPATH "$ORIGIN/program/lib")
# Otherwise CMake keeps room for that path by empty entries: the folder in which the program is started.
set_target_properties(korvu-workstation Olvendo PROPERTIES BUILD_WITH_INSTALL_RPATH ON)

install(DIRECTORY ${PROJECT_SOURCE_DIR}/disc/ DESTINATION . USE_SOURCE_PERMISSIONS
    COMPONENT disc EXCLUDE_FROM_ALL)
install(TARGETS Olvendo RUNTIME DESTINATION . COMPONENT disc EXCLUDE_FROM_ALL)
install(TARGETS korvu-workstation RUNTIME DESTINATION program COMPONENT disc EXCLUDE_FROM_ALL)
foreach(plugin ${KORVU_DISC_PLUGINS})
    get_filename_component(kind ${plugin} DIRECTORY)
    install(FILES ${KORVU_PLUGINS}/${plugin} DESTINATION program/${kind} COMPONENT disc EXCLUDE_FROM_ALL)
endforeach()
set(KORVU_FONTS /usr/share/fonts/truetype/dejavu)
install(FILES ${KORVU_FONTS}/DejaVuSans.ttf ${KORVU_FONTS}/DejaVuSans-Bold.ttf DESTINATION program/fonts
    COMPONENT disc EXCLUDE_FROM_ALL)

list(TRANSFORM KORVU_DISC_PLUGINS PREPEND ${KORVU_PLUGINS}/)
install(CODE "
    set(programs \"$<TARGET_FILE:korvu-workstation>\" \"$<TARGET_FILE:Olvendo>\")
    set(plugins \"${KORVU_DISC_PLUGINS}\")
    set(rcc \"$<TARGET_FILE:Qt6::rcc>\")
    set(sources \"${PROJECT_SOURCE_DIR}/src\")
    set(target \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/program\")
    include(\"${CMAKE_CURRENT_LIST_DIR}/disc_files.cmake\")" COMPONENT disc EXCLUDE_FROM_ALL)

# The same beside the program, which looks for it there. The target "disc" makes it; the icons come last.
set(KORVU_CD ${PROJECT_BINARY_DIR}/CD)
file(GLOB_RECURSE KORVU_DISC_FILES CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/disc/*)
add_custom_command(OUTPUT ${KORVU_CD}/program/icons.rcc
    COMMAND ${CMAKE_COMMAND} -E rm -rf ${KORVU_CD}
    COMMAND ${CMAKE_COMMAND} --install ${PROJECT_BINARY_DIR} --component disc --prefix ${KORVU_CD}
    DEPENDS korvu-workstation Olvendo ${KORVU_DISC_FILES} ${CMAKE_CURRENT_LIST_DIR}/disc_files.cmake
    COMMENT "Collecting the viewer of patient discs")
add_custom_target(disc DEPENDS ${KORVU_CD}/program/icons.rcc)

# cmake --install build/release --prefix FOLDER: the workstation, also with that viewer beside it.
install(TARGETS korvu-workstation RUNTIME DESTINATION lib/korvu)
install(CODE "
    execute_process(COMMAND \${CMAKE_COMMAND} --install \"${PROJECT_BINARY_DIR}\" --component disc
        --prefix \"\${CMAKE_INSTALL_PREFIX}/lib/korvu/CD\" COMMAND_ERROR_IS_FATAL ANY)
    set(programs \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/bin\")
    file(MAKE_DIRECTORY \${programs})
    file(CREATE_LINK ../lib/korvu/korvu-workstation \${programs}/korvu-workstation SYMBOLIC)")
