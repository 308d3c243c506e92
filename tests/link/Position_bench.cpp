// What it costs to tell the desktop where head and hands are, ten times a second.

#include <benchmark/benchmark.h>

#include "link/LinkTest.h"

namespace {

struct Room : LinkTest {
    void TestBody() override {}
};

void BuildPosition(benchmark::State& state)
{
    Room room;
    for (auto _ : state)
        benchmark::DoNotOptimize(LocalThreadConnection::BuildPosition());
}
BENCHMARK(BuildPosition)->Unit(benchmark::kMicrosecond);

} // namespace
