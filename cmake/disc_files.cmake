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

# Of the thousands of icons only those that the program names.
file(GLOB_RECURSE files ${sources}/*.cpp ${sources}/*.h)
foreach(file ${files})
    file(READ ${file} text)
    string(REGEX MATCHALL "\"[a-z][a-z0-9_-]+\"" words "${text}")
    list(APPEND names ${words})
endforeach()
list(REMOVE_DUPLICATES names)
foreach(theme breeze breeze-dark)
    file(COPY /usr/share/icons/${theme}/index.theme DESTINATION ${target}/icons/${theme})
    file(GLOB_RECURSE icons RELATIVE /usr/share/icons /usr/share/icons/${theme}/*.svg)
    foreach(icon ${icons})
        get_filename_component(name ${icon} NAME_WE)
        if("\"${name}\"" IN_LIST names AND NOT icon MATCHES "@")
            get_filename_component(folder ${icon} DIRECTORY)
            file(MAKE_DIRECTORY ${target}/icons/${folder})
            file(COPY_FILE /usr/share/icons/${icon} ${target}/icons/${icon} ONLY_IF_DIFFERENT)
        endif()
    endforeach()
endforeach()
