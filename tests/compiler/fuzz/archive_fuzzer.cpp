/// Pipelines come out of damaged archives.
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "tests/compiler/fuzz/compiled_functions.h"
#include "tests/support/fuzz_input.h"

namespace {

// Describes the same function at each call, so that the pipeline asked for after the damage is the
// one the archive was filled with.
Ref<TLQComputePipelineDescriptor> kernel(CompiledFunctions& functions) {
    const auto descriptor = platform::make<TLQComputePipelineDescriptor>();
    descriptor->computeFunction = functions.function({.name = "blur",
                                                      .buffers = {0, 3},
                                                      .textures = {3},
                                                      .writtenTextures = {4},
                                                      .samplers = {2},
                                                      .values = {{.kind = 32}}});
    return descriptor;
}

/// In memory; every process has its own.
std::string path() { return "/dev/shm/archive_fuzzer." + std::to_string(getpid()); }

std::vector<std::uint8_t> newArchive(CompiledFunctions& functions) {
    const auto archive = functions.device->newBinaryArchiveWithDescriptor(nullptr);
    archive->addComputePipelineFunctionsWithDescriptor(kernel(functions).get());
    archive->serializeToURL(path());
    std::ifstream file(path(), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
    // Both statics are made by the first input and kept for the whole process. Each input then
    // damages a copy, so one run does not change what the next starts from.
    static auto& functions = *new CompiledFunctions;
    static const auto whole = newArchive(functions);
    FuzzInput input(bytes, size);
    auto file = whole;
    // The remainder is below the size, so the file always gets shorter and may become empty: 2500
    // cuts an archive of 1000 bytes to 500.
    if (input.below(8) == 0) file.resize(input.any<std::uint16_t>() % file.size());
    input.damage(file);
    // The stream is a temporary, closed at the end of this statement; the bytes are therefore
    // written out before the archive is opened from the same path.
    std::ofstream(path(), std::ios::binary)
        .write(reinterpret_cast<const char*>(file.data()), std::streamsize(file.size()));

    TLQBinaryArchiveDescriptor archive;
    archive.url = path();
    const auto damaged = functions.device->newBinaryArchiveWithDescriptor(&archive);
    std::filesystem::remove(path());
    const auto descriptor = kernel(functions);
    if (damaged) {
        descriptor->binaryArchives = {damaged};
        // On a miss the pipeline is to fail instead of being compiled anew, which would bypass the
        // damaged bytes; dispatch() returns early without a pipeline.
        functions.dispatch(descriptor, TLQPipelineOptionFailOnBinaryArchiveMiss);
    }
    return 0;
}
