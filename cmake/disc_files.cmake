# Collects the libraries and icons of the viewer on patient discs. Discs know no links.

cmake_policy(VERSION 3.23)

file(GET_RUNTIME_DEPENDENCIES EXECUTABLES ${programs} MODULES ${plugins}
    RESOLVED_DEPENDENCIES_VAR libraries
    PRE_EXCLUDE_REGEXES "^ld-linux" "^lib(c|m|dl|rt|pthread|resolv|gcc_s|stdc\\+\\+)\\.so")
file(MAKE_DIRECTORY ${target}/lib)
foreach(library ${libraries})
    get_filename_component(name ${library} NAME)
    file(COPY_FILE ${library} ${target}/lib/${name} ONLY_IF_DIFFERENT)
endforeach()

# Of the thousands of icons only those that the program names, in one file: a disc takes long to find each.
file(GLOB_RECURSE files ${sources}/*.cpp ${sources}/*.h)
foreach(file ${files})
    file(READ ${file} text)
    string(REGEX MATCHALL "\"[a-z][a-z0-9_-]+\"" words "${text}")
    list(APPEND names ${words})
endforeach()
list(REMOVE_DUPLICATES names)
set(folder /usr/share/icons)
file(GLOB_RECURSE files RELATIVE ${folder} ${folder}/breeze/*.svg ${folder}/breeze-dark/*.svg)
foreach(icon breeze/index.theme breeze-dark/index.theme ${files})
    get_filename_component(name ${icon} NAME_WE)
    if(name STREQUAL index OR ("\"${name}\"" IN_LIST names AND NOT icon MATCHES "@"))
        string(APPEND icons "<file alias=\"${icon}\">${folder}/${icon}</file>\n")
    endif()
endforeach()
file(WRITE ${target}/icons.qrc "<RCC><qresource prefix=\"/icons\">\n${icons}</qresource></RCC>")
execute_process(COMMAND ${rcc} --binary --output ${target}/icons.rcc ${target}/icons.qrc COMMAND_ERROR_IS_FATAL ANY)
file(REMOVE ${target}/icons.qrc)
