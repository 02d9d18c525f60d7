/// Applications fill tables of textures and other objects while they encode, and go on until they
/// commit. Programs must find whatever is there by then.
#include <gtest/gtest.h>
#include <unistd.h>

#include "driver/hardware/driver_slots.h"
#include "driver/hardware/pass_constants.h"
#include "driver/resources/mempool.h"
#include "platform/gantrel/argument_table.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"
#include "tests/compute/dispatch.h"
#include "tests/support/commit_and_wait.h"
#include "tests/support/forked_process.h"

namespace Zarn {
namespace {

/// What programs know by its index. `make` answers the object, and writes down the index; the
/// application names it unless it is 0.
struct Kind {
    const char* name;
    Mempool IndexPools::*pool;
    // `slot` is the buffer slot where the look-up program starts, and `entryWords` the size of a
    // table entry in words of 8 bytes. A texture's 3 words make entries 24 bytes apart, a tensor's
    // 32 words 256 bytes.
    std::uint32_t slot, entryWords;
    // `index` goes both ways: it comes in as the wanted index, or 0 to let the driver choose, and
    // goes out as the index the object really has.
    Ref<platform::Object> (*make)(ZarnFenworDevice& device, std::uint64_t& index);
    // Null means that the slot holds the table's own address. Otherwise the slot holds the address
    // of a PassConstants, and this member of it holds the table's.
    std::uint64_t PassConstants::*array = nullptr;  ///< for those that the slot leads to
};

template <class Object>
Ref<platform::Object> told(const Ref<Object>& object, std::uint64_t& index) {
    // A missing object gives index 0, so that nothing is read through it here and the caller can
    // still report the failure.
    index = object ? object->resourceIndex() : 0;
    return object;
}

Ref<_TLQComputePipelineState> plainPipeline(ZarnFenworDevice& device, std::uint64_t index) {
    const auto descriptor = platform::make<TLQComputePipelineDescriptor>();
    descriptor->computeFunction =
        TLQLibrary::describe(&device, {{.name = "plain"}})->newFunctionWithName("plain");
    descriptor->supportIndirectCommandBuffers = true;
    descriptor->resourceIndex = index;
    // Only an index other than 0 is forced. Function tables pass 0, since they need a pipeline
    // merely as the parent that creates them.
    descriptor->forceResourceIndex = index != 0;
    return device.newComputePipelineStateWithDescriptor(descriptor.get());
}

Ref<TLQVisibleFunctionTableDescriptor> tableOfOne(std::uint64_t index) {
    auto descriptor = platform::make<TLQVisibleFunctionTableDescriptor>();
    descriptor->functionCount = 1;
    descriptor->resourceIndex = index;
    descriptor->forceResourceIndex = index != 0;
    return descriptor;
}

constexpr Kind kinds[] = {
    {"texture", &IndexPools::imageStates, ComputeSlot::imageStates, 3,
     [](ZarnFenworDevice& device, std::uint64_t& index) {
         const auto descriptor = platform::make<TLQTextureDescriptor>();
         descriptor->pixelFormat = TLQPixelFormatRGBA8;
         descriptor->resourceIndex = index;
         return told(device.newTextureWithDescriptor(descriptor.get()), index);
     }},
    {"acceleration structure", &IndexPools::accelerationStructures,
     ComputeSlot::accelerationStructures, 1,
     [](ZarnFenworDevice& device, std::uint64_t& index) {
         return told(device.newAccelerationStructureWithSize(64, index), index);
     }},
    {"visible function table", &IndexPools::functionTables, ComputeSlot::visibleFunctionTables, 1,
     [](ZarnFenworDevice& device, std::uint64_t& index) {
         return told(plainPipeline(device, 0)->newVisibleFunctionTableWithDescriptor(
                         tableOfOne(index).get()),
                     index);
     }},
    {"intersection function table", &IndexPools::functionTables,
     ComputeSlot::intersectionFunctionTables, 1,
     [](ZarnFenworDevice& device, std::uint64_t& index) -> Ref<platform::Object> {
         // The lambda spells out its return type because it returns the table directly. The others
         // get a Ref<platform::Object> from told(), which is what the function pointer `make`
         // requires.
         const auto table = plainPipeline(device, 0)->newIntersectionFunctionTableWithDescriptor(
             tableOfOne(index).get());
         // The index is that of the visible function table inside, which is why this kind shares
         // the functionTables pool with the one above but is looked up through another slot.
         index = table->visibleFunctionTable()->resourceIndex();
         return table;
     }},
    {"tensor", &IndexPools::tensorStates, ComputeSlot::tensorStates, 32,
     [](ZarnFenworDevice& device, std::uint64_t& index) {
         TLQTensorDescriptor descriptor;
         descriptor.dimensions = {4};
         descriptor.dataType = TLQDataTypeFloat;
         descriptor.resourceIndex = index;
         return told(device.newTensorWithDescriptor(&descriptor, nullptr), index);
     }},
    {"pipeline", &IndexPools::pipelines, ComputeSlot::passConstants, 1,
     [](ZarnFenworDevice& device, std::uint64_t& index) {
         return told(plainPipeline(device, index), index);
     },
     &PassConstants::pipelines},
    {"indirect command buffer", &IndexPools::indirectCommandBuffers, ComputeSlot::passConstants, 1,
     [](ZarnFenworDevice& device, std::uint64_t& index) {
         const auto descriptor = platform::make<TLQIndirectCommandBufferDescriptor>();
         descriptor->commandTypes = TLQIndirectCommandTypeDispatchThreads;
         descriptor->resourceIndex = index;
         return told(device.newIndirectCommandBufferWithDescriptor(descriptor.get(), 1, 0), index);
     },
     &PassConstants::indirectCommandBuffers},
};

// Each test encodes the look-up first and makes the objects afterwards, so the program can only
// succeed if it reads the tables as they are when it runs. expectAllFound() may be called only
// once the GPU is done, as it compares what the program copied with the pool's own entries.
class LateObjects : public Dispatch, public testing::WithParamInterface<Kind> {
protected:
    static constexpr std::uint32_t indices = 0, found = 1, mostObjects = 100;

    /// Copies the entries at the indices that it finds in memory.
    Ref<_TLQComputePipelineState> lookUp() {
        const auto& [name, pool, slot, words, make, array] = GetParam();
        const auto run = [slot = slot, words = words,
                          array = array](platform::gpu::Launch& launch) {
            const auto index = launch.buffer<const std::uint64_t>(indices);
            const auto result = launch.buffer<std::uint64_t>(found);
            // The table's address is read when the program runs, not captured while encoding. For
            // a pipeline it takes two steps: from the slot to PassConstants, and from its
            // `pipelines` member to the table.
            auto table = launch.buffer<const std::uint64_t>(slot).address();
            if (array) table = launch.at<const PassConstants>(table)[0].*array;
            // A zero index ends the list, so no object under test may have index 0.
            for (std::uint32_t i = 0; index[i] != 0; ++i) {
                // Offsets are in bytes: the texture with index 9000 lies 8 * 3 * 9000 = 216000
                // bytes into its table.
                const auto entry = launch.at<const std::uint64_t>(table + 8 * words * index[i]);
                // Results are packed by position in the list, not by index: object i starts at
                // word `words * i`, where expectAllFound() looks for it.
                std::copy_n(entry.begin(), words, &result[std::size_t(words) * i]);
            }
        };
        // The kind's slot is declared beside the two buffers that the test binds. No test binds
        // anything to it, so its content has to come from the driver.
        return kernel({.name = "look up", .buffers = {indices, found, slot}, .runs = run});
    }
    void encodeLookUp() {
        const auto encoder = this->encoder();
        encoder->setComputePipelineState(lookUp().get());
        encoder->setBuffer(_indices.get(), 0, indices);
        encoder->setBuffer(_found.get(), 0, found);
        encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
        encoder->endEncoding();
    }
    /// More than the first arrays ever had room for, and some far behind them.
    void makeObjects() {
        auto* const list = static_cast<std::uint64_t*>(_indices->contents());
        for (std::uint64_t i = 0; i < mostObjects; ++i) {
            // Every tenth object names its index: i = 9 asks for 9000, i = 19 for 19000, and so on
            // up to 99000. The other ninety leave the choice to the driver.
            std::uint64_t index = i % 10 == 9 ? 1000 * i : 0;
            // The fixture holds on to the objects, so their entries stay valid while the GPU reads
            // them and while expectAllFound() compares.
            _objects.push_back(GetParam().make(*device, index));
            // A failure here leaves only this method, and the test goes on. The loop in
            // expectAllFound() then stops at once because of HasFailure().
            ASSERT_TRUE(_objects.back()) << i;
            list[i] = index;
        }
    }
    void expectAllFound() {
        const auto words = GetParam().entryWords;
        const auto& pool = device->impl()->pools.get()->*GetParam().pool;
        const auto* const list = static_cast<const std::uint64_t*>(_indices->contents());
        const auto* const entries = static_cast<const std::uint64_t*>(_found->contents());
        for (std::uint32_t i = 0; i < mostObjects && !HasFailure(); ++i) {
            // Only the first word of each entry is compared, whatever the size of the entry.
            const auto entry = pool.read<std::array<std::uint64_t, 1>>(std::uint32_t(list[i]));
            // Without this check, an entry that was never written would match a result that was
            // never written, both being zero.
            EXPECT_NE(entry[0], 0u) << i;
            EXPECT_EQ(entries[std::size_t(words) * i], entry[0]) << i << " at " << list[i];
        }
    }

    // Room for 100 indices and one more word, 808 bytes. makeObjects() never writes that last
    // word, which has to be zero to end the program's loop.
    const Ref<GantrelTellanBuffer> _indices = device->newBufferWithLength(8 * mostObjects + 8, 0);
    // The largest entries are those of tensors: 100 of them with 32 words each take 25600 bytes of
    // these 65536.
    const Ref<GantrelTellanBuffer> _found = device->newBufferWithLength(1 << 16, 0);

private:
    std::vector<Ref<platform::Object>> _objects;
};

TEST_P(LateObjects, AreThereForWorkThatWasEncodedBefore) {
    encodeLookUp();
    makeObjects();
    run();
    expectAllFound();
}

TEST_P(LateObjects, AreThereInVersion4) {
    const auto descriptor = platform::make<TLQ4ArgumentTableDescriptor>();
    // Two bindings are enough for `indices` and `found`. The table says nothing about the kind's
    // own slot.
    descriptor->maxBufferBindCount = 2;
    const auto table = device->newArgumentTableWithDescriptor(descriptor.get());
    table->setAddress(_indices->gpuAddress(), indices);
    table->setAddress(_found->gpuAddress(), found);
    const auto resident = device->newResidencySetWithDescriptor(nullptr);
    // Only the test's two buffers are made resident by hand. The memory of the object tables is
    // not mentioned.
    for (const auto& buffer : {_indices, _found}) resident->addAllocation(buffer.get());
    resident->commit();

    const auto allocator = device->newCommandAllocator();
    const auto commands = device->newCommandBuffer();
    commands->beginCommandBufferWithAllocator(allocator.get());
    commands->useResidencySet(resident.get());
    const auto encoder = commands->computeCommandEncoder();
    encoder->setComputePipelineState(lookUp().get());
    encoder->setArgumentTable(table.get());
    encoder->dispatchThreads({1, 1, 1}, {1, 1, 1});
    encoder->endEncoding();
    commands->endCommandBuffer();
    // The command buffer has already ended here, so nothing more can be encoded into it on behalf
    // of the new objects.
    makeObjects();
    ASSERT_TRUE(commitAndWait(*device, *device->newTLQ4CommandQueue(), *commands));
    ASSERT_FALSE(commands->error()) << commands->error()->description;
    expectAllFound();
}

/// The application goes on until the GPU comes to them.
TEST_P(LateObjects, AreThereForWorkThatWaitsForThem) {
    const auto areThere = device->newSharedEvent();
    // The wait has to come before the look-up in the command buffer. It holds the GPU back after
    // the commit, until the list of indices and all objects are complete.
    buffer->encodeWaitForEvent(areThere.get(), 1);
    encodeLookUp();
    buffer->commit();
    makeObjects();
    // This is reached even if makeObjects() fails, because its assertion returns only from that
    // method. Otherwise waitUntilCompleted() would wait for a signal that never comes.
    areThere->signal(1);
    buffer->waitUntilCompleted();
    ASSERT_FALSE(buffer->error()) << buffer->error()->description;
    expectAllFound();
}

/// Whatever the GPU had still to do for their parent.
TEST_P(LateObjects, AreThereInForkedProcesses) {
    SKIP_WHERE_CHILDREN_MAY_HANG();
    // Child and parent each encode, make objects and check for themselves, on the device that was
    // created before the fork.
    const auto useAll = [this] {
        encodeLookUp();
        makeObjects();
        run();
        expectAllFound();
    };
    const auto child = fork();
    if (child == 0) {
        // A child that hangs is ended by SIGALRM after 60 seconds, which keeps the parent from
        // waiting for it forever.
        alarm(60);
        useAll();
        // The child's failures are recorded in its own memory, so the exit code has to carry them:
        // 1 for any failure, 0 for none. _exit() also keeps the child from running the rest of the
        // test program and its exit handlers.
        _exit(HasFailure());
    }
    EXPECT_EQ(statusOf(child), 0);
    useAll();
}

// GoogleTest accepts only letters, digits and underscores in these names, so "visible function
// table" becomes "visiblefunctiontable".
INSTANTIATE_TEST_SUITE_P(OfAllKinds, LateObjects, testing::ValuesIn(kinds), [](const auto& info) {
    std::string name = info.param.name;
    std::erase(name, ' ');
    return name;
});

}  // namespace
}  // namespace Zarn
