#pragma once

#include "frame/config/exchange/AutoroutingConfig.h"
#include "platform/Worker.h"
#include "routing/rules/Action.h"
#include "routing/rules/ArrivedStudies.h"

#include <mutex>
#include <set>
#include <thread>

// Applies the routing rules to each study when all its images have come, once. What a rule wants done is
// written down first, so that the end of the program loses nothing and repeats nothing. When the user edits a
// rule, the studies that wait for it follow.
class TRuleRunner : private IConfigChangeNotification
{
public:
    struct Times
    {
        std::chrono::milliseconds quiet = std::chrono::minutes(1); // without a new image: the study is whole
        std::chrono::milliseconds copyDelay =
            std::chrono::seconds(30); // after the start, which needs the disk
        std::chrono::milliseconds look = std::chrono::seconds(10);
        std::chrono::milliseconds pauseUnit = std::chrono::minutes(1); // of the pauses between tries
    };

    TRuleRunner() = default;
    explicit TRuleRunner(const Times& times)
        : m_times(times)
    {
    }
    ~TRuleRunner() override { Stop(); }
    TRuleRunner(const TRuleRunner&) = delete;
    TRuleRunner& operator=(const TRuleRunner&) = delete;

    void Start();
    void Stop();

    // A new image has come. From any thread.
    void ImageArrived(const TUIDSet& image, const AssociationTitles& titles) { m_arrived.Add(image, titles); }

private:
    struct Task
    {
        int id = 0;   // of its row
        QString data; // of the action, as the row has it
        RoutingAction action;
        RoutedStudy study;
        QDateTime begin; // since when it waits
    };
    using Rules = std::vector<RoutingRuleTexts>;

    void ConfigurationChanged(TConfigBase& sender, const QString& key) override;

    void Run(std::stop_token stop);
    void ApplyRules(const ImageDatabase& database);
    void ApplyRules(const ImageDatabase& database, const TArrivedStudies::Study& study);
    void StartTasks(const ImageDatabase& database, const std::stop_token& stop);
    void Copy(const Task& task, const std::stop_token& stop);
    void FollowFile();
    void FollowEdits(const ImageDatabase& database);
    void TellUser(const QString& fault);
    bool MayWait(const Task& task);
    bool IsDue(int task);
    bool IsPostponed(int task);
    void Repeat(int task);
    void Postpone(int task, bool areImagesAbsent = false);

    const Times m_times;
    TArrivedStudies m_arrived{m_times.quiet};

    struct Waiting
    {
        int tries = 0;
        int triesWithoutImages = 0; // the last ones, at which the disk of the images wasn't there
        bool isRunning = false;
        std::chrono::steady_clock::time_point next;
    };
    std::chrono::steady_clock::time_point m_begin; // earlier work would disturb the start of the program
    Subscription m_configuration;
    std::mutex m_mutex;
    Rules m_rules;                                // as they were last seen
    std::vector<std::pair<Rules, Rules>> m_edits; // before and after an edit, until waiting studies follow
    std::set<QString> m_told;                     // faults that the user was told of
    std::map<int, Waiting> m_waiting;             // tasks that are being copied or have failed
    std::unique_ptr<TWorker<Task>> m_copier;
    std::pair<QDateTime, qint64> m_file; // time and size of the rules' file when it was last read
    std::optional<Rules> m_saved;        // the rules in that file
    std::jthread m_thread;
};
