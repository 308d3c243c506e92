// A record with 10,000 numbers, both ways.
#include "engine/platform/Json.h"

#include <random>

#include <benchmark/benchmark.h>

using namespace engine;

namespace {

struct Numbers {
    std::string cmd = "numbers";
    std::vector<double> values;
};
BOOST_DESCRIBE_STRUCT(Numbers, (), (cmd, values))

Numbers Sample()
{
    // The fixed seed gives the same numbers in every run, so two timings compare the same work.
    std::mt19937_64 random(1);
    std::uniform_real_distribution<double> inches(-5000, 5000);
    Numbers record;
    for (int i = 0; i < 10000; ++i)
        record.values.push_back(inches(random));
    return record;
}

void Write(benchmark::State& state)
{
    auto record = Sample();
    size_t bytes = 0;
    for (auto _ : state)
        bytes += ToJson(record).size();
    // Counts the bytes of JSON produced, not the size of the doubles in memory.
    state.SetBytesProcessed(static_cast<int64_t>(bytes));
}
BENCHMARK(Write);

void Read(benchmark::State& state)
{
    auto text = ToJson(Sample());
    for (auto _ : state) {
        // A new record each round, so the vector grows from empty and its allocations belong to
        // the measured time.
        Numbers record;
        FromJson(text, record);
        // Keeps the compiler from dropping a parse whose result nobody uses.
        benchmark::DoNotOptimize(record.values.data());
    }
    state.SetBytesProcessed(static_cast<int64_t>(text.size() * state.iterations()));
}
BENCHMARK(Read);

} // namespace
