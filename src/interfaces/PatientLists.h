// The lists in which users find studies and open them: one for each viewer window.
#pragma once

#include "interfaces/RegisteredInterface.h"

class IViewerWindow;

// Main thread only.
class IPatientLists : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{0B4C3E52-6C0B-4A3C-9C53-7E1D5B1B2F47}";

    // Shows the list of the window, or hides it again.
    virtual void Toggle(IViewerWindow& window) = 0;
    // Hides the list of the window when it covers what the user opened in another way.
    virtual void GiveWay(IViewerWindow& window) = 0;
    // Shows the newest studies of the image database, ready for a name.
    virtual void ShowAndSearch(IViewerWindow& window) = 0;
    // Shows what is on the disc that the program runs from, or on the folder that the user chose last.
    virtual void ShowDisc(IViewerWindow& window) = 0;
    // Before the program ends: asks the user when other nodes are still sending what he has asked for, and
    // when a disc is being written.
    virtual bool MayEnd() = 0;
};
