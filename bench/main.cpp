#include <algorithm>
#include <benchmark/benchmark.h>
#include <memory>
#include <vector>

namespace {

/// Newer versions of the benchmark library say that a failed benchmark was skipped.
template <typename Run>
bool HasFailed(const Run& run) {
    if constexpr (requires { run.error_occurred; }) {
        return run.error_occurred;
    } else {
        return run.skipped != decltype(run.skipped){};
    }
}

/// Prints the results as usual, and remembers whether a benchmark has failed.
class Results : public benchmark::BenchmarkReporter {
public:
    bool ReportContext(const Context& context) override { return printed_->ReportContext(context); }
    void ReportRuns(const std::vector<Run>& runs) override {
        haveFailed = haveFailed || std::ranges::any_of(runs, HasFailed<Run>);
        printed_->ReportRuns(runs);
    }
    void Finalize() override { printed_->Finalize(); }

    bool haveFailed = false;

private:
    const std::unique_ptr<BenchmarkReporter> printed_{benchmark::CreateDefaultDisplayReporter()};
};

}  // namespace

int main(int count, char** arguments) {
    benchmark::Initialize(&count, arguments);
    if (benchmark::ReportUnrecognizedArguments(count, arguments)) return 1;
    Results results;
    const bool areAny = benchmark::RunSpecifiedBenchmarks(&results) != 0;
    return areAny && !results.haveFailed ? 0 : 1;
}
