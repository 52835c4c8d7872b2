// Commands that switch a setting of the configuration on and off.
#pragma once

#include "frame/actions/Command.h"
#include "frame/config/ConfigBase.h"

// Completes the row: its check mark is the setting, which is stored at once.
inline Command ConfigSwitch(TConfigBase& config, ConfigValue<bool>& setting, Command command)
{
    command.run = [&config, &setting](const CommandContext&) {
        setting = !setting.Get();
        config.SaveToDefaultFile();
    };
    command.isChecked = [&setting](const CommandContext&) { return setting.Get(); };
    return command;
}
