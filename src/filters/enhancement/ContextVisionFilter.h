// Enhances images with a library of another maker.
#pragma once

#include "filters/enhancement/PropertiesFilter.h"
#include "filters/framework/ValueSetting.h"

#include <QLibrary>

#include <mutex>

struct ContextVisionValues
{
    static constexpr char kSettingName[] = "TContextVisionFilterSetting";

    QString parameterFile{}; // "knee_soft.gop"; empty: the image stays as it is
};

class TContextVisionFilterSetting : public TValueSetting<ContextVisionValues>, public IDataReadWrite
{
public:
    using TValueSetting::TValueSetting;

    bool GetActive() const override;

    void ReadData(IDataReader& reader) override;
    void WriteData(IDataWriter& writer) override;
};

// The library and its parameter files lie in the program's own folder. Whatever of them is missing or fails,
// the image passes unchanged, and the log says why, once.
class TContextVisionFilter : public TPropertiesFilter
{
public:
    explicit TContextVisionFilter(const QString& programFolder);

    std::shared_ptr<IFilterSetting> CreateFilterSetting() override;
    std::shared_ptr<IFilterSetting> StartSetting(IViewItem& view) override;
    bool ApplyFilter(
        IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) override;

private:
    // The functions of the library; they answer 0 for success.
    struct Engine
    {
        int (*create)(void** engine, int);
        int (*setParameterFile)(void* engine, const char* path);
        int (*setProgressCallback)(void* engine, int (*progress)(double));
        int (*enhance)(
            void* engine, const void* source, void* destination, int width, int height, int, int, int);
        void (*imageLut)(); // the library must have it; never called
    };

    bool LoadEngine();
    bool BindEngine();
    bool LoadParameterFile(const QString& name);
    bool Enhance(IImgBuffer& source, IImgBuffer& destination, const QString& parameterFile);
    void LogOnce(const QString& failure);

    const QString m_folder;
    std::mutex m_mutex; // there is one engine for all views
    QLibrary m_library;
    Engine m_functions{};
    void* m_engine = nullptr;
    bool m_loadFailed = false;
    QString m_loadedFile;
    QStringList m_failures; // what was logged already
};

// The parameter file for images with so many bits. Nothing for a name that isn't one of a soft, medium or
// strong enhancement, or that leads to another folder: it may come from a foreign disc.
std::optional<QString> ParameterFileFor(const QString& name, int bitsStored);
