// Python for tests that compare with pydicom.
#pragma once

// fact(d, frame, name, missing): what holds for a frame, from its functional groups, the shared ones, or the
// top.
inline constexpr char kPythonFact[] = R"(
def fact(d, frame, name, missing):
    groups = [(d.get('PerFrameFunctionalGroupsSequence'), frame), (d.get('SharedFunctionalGroupsSequence'), 0)]
    items = [e.value[0] for sequence, i in groups if sequence for e in sequence[i]
        if e.VR == 'SQ' and not e.tag.is_private and e.value]
    return next((item.get(name) for item in items + [d] if item.get(name) is not None), missing)
)";
