/*
 * Turns TLQ4 descriptors into their classic counterparts, creating on the way the functions and
 * stitched libraries that they name. Each pipeline method copies plain settings, creates the
 * function of each stage and leaves linking to `convertStage`. One converter carries the archives,
 * `failOnMiss` and the destination archive through all of this. Failures do not stop a conversion:
 * a descriptor may come back with null functions, and the first reason stays in `error`, which
 * nothing here clears. Callers therefore have to look at `error` before they use a result.
 */
#include "driver/compiler/descriptor_conversion.h"

#include <utility>

#include "driver/compiler/archive_next.h"
#include "driver/compiler/binary_function.h"

namespace Zarn {

using Functions = std::vector<Ref<_TLQFunction>>;

namespace {

// Null options and values other than 1 count as no validation.
bool isValidated(const TLQ4PipelineOptions* options) {
    return options && options->shaderValidation == 1;
}

}  // namespace

// Later failures often follow from the first. When a fragment function does not compile, its
// compile error is kept, and the "must not be nil" that comes after it is dropped.
void Tellan4To3ConversionUtility::keepFirst(Ref<TLQError> reason) {
    if (!error) error = std::move(reason);
}

// ---- Functions

Ref<_TLQFunction> Tellan4To3ConversionUtility::createFunction(
    const TLQ4FunctionDescriptor* descriptor) {
    // A specialized descriptor wraps another one, which says where the function is found. Only one
    // layer is taken off: a specialized descriptor within a specialized one is unknown to
    // `findFunction` and gives null.
    const auto* const specialized =
        dynamic_cast<const TLQ4SpecializedFunctionDescriptor*>(descriptor);
    const auto [library, name] =
        findFunction(specialized ? specialized->functionDescriptor.get() : descriptor);
    // Null here does not always come with an error. An unknown or missing descriptor is silent,
    // and callers decide whether that matters; only a stitched library that fails leaves a reason.
    if (!library) return nullptr;
    // A function without specialization is just looked up by name. Archives and `failOnMiss` play
    // no part in it, and a name that is not found leaves no reason.
    if (!specialized) return library->newFunctionWithName(name);

    const auto classic = platform::make<TLQFunctionDescriptor>();
    classic->name = name;
    classic->constantValues = specialized->constantValues;
    classic->specializedName = specialized->specializedName;
    classic->binaryArchives = binaryArchives;
    if (failOnMiss) classic->options |= TLQFunctionOptionFailOnBinaryArchiveMiss;
    Ref<TLQError> reason;
    auto function =
        library->newFunctionWithDescriptor(classic.get(), destinationArchive.get(), &reason);
    if (!function) keepFirst(reason);
    return function;
}

// Gives the library and the name under which to look. For a stitched function this is more than a
// search, as the library is built on the spot. Other kinds of descriptor, and null, give an empty
// pair.
Tellan4To3ConversionUtility::NamedFunction Tellan4To3ConversionUtility::findFunction(
    const TLQ4FunctionDescriptor* descriptor) {
    if (const auto* ready = dynamic_cast<const TLQ4LibraryFunctionDescriptor*>(descriptor)) {
        return {ready->library, ready->name};
    }
    const auto* const stitched = dynamic_cast<const TLQ4StitchedFunctionDescriptor*>(descriptor);
    if (!stitched || !stitched->functionGraph) return {};
    return {createStitchedLibrary(*stitched), stitched->functionGraph->functionName};
}

// Calls `createFunctions` for the nodes of the graph, which may themselves be stitched, so this
// can recurse through `createFunction` and `findFunction`.
Ref<TLQLibrary> Tellan4To3ConversionUtility::createStitchedLibrary(
    const TLQ4StitchedFunctionDescriptor& descriptor) {
    constexpr std::uint64_t libraryFailsOnMiss = 1;
    const auto classic = platform::make<TLQStitchedLibraryDescriptor>();
    // One graph for each library, so the function name of the graph is enough to find the result.
    classic->functionGraphs = {descriptor.functionGraph};
    classic->functions = createFunctions(descriptor.functionDescriptors);
    classic->binaryArchives = binaryArchives;
    if (failOnMiss) classic->options |= libraryFailsOnMiss;
    // `createFunctions` leaves an error for every function that is missing, so no library is built
    // from a list with null in it. An error from earlier in the conversion stops it as well.
    if (error) return nullptr;
    Ref<TLQError> reason;
    auto library =
        device->newLibraryWithStitchedDescriptor(classic.get(), destinationArchive.get(), &reason);
    if (!library) keepFirst(reason);
    return library;
}

/// Whoever names several functions needs them all.
Functions Tellan4To3ConversionUtility::createFunctions(const TLQ4FunctionDescriptors& descriptors) {
    Functions functions;
    for (const auto& descriptor : descriptors) {
        // Null is stored too, which keeps each function at the index of its descriptor.
        // `createLinkedFunctions` pairs the two lists by index.
        functions.push_back(createFunction(descriptor.get()));
        // Speaks for functions that failed silently. If `createFunction` has already left a
        // reason, that one stays.
        if (!functions.back()) keepFirst(compileError(TLQCompilerErrorFatal));
    }
    return functions;
}

// Fills in options and archives only. The name and any constants are left for the caller to set.
Ref<TLQFunctionDescriptor> Tellan4To3ConversionUtility::createTLQFunctionDescriptor(
    const TLQ4BinaryFunctionDescriptor& descriptor) const {
    // For the compiler service alone. It is the same option, under another value.
    constexpr std::uint64_t serviceOption = 8, serviceOptionOfVersion4 = 2;
    auto classic = platform::make<TLQFunctionDescriptor>();
    classic->options = TLQFunctionOptionCompileToBinary;
    if (failOnMiss) classic->options |= TLQFunctionOptionFailOnBinaryArchiveMiss;
    // The bit is moved, not copied: a descriptor with options 2 gets 8 beside the option to
    // compile to binary, and its other bits are not carried over.
    if (descriptor.options & serviceOptionOfVersion4) classic->options |= serviceOption;
    // Validation goes into the pipeline options, a separate mask from the function options above.
    if (isValidated(descriptor.pipelineOptions.get())) {
        classic->pipelineOptions |= TLQPipelineOptionShaderValidation;
    }
    classic->binaryArchives = binaryArchives;
    return classic;
}

// ---- What is linked

Ref<TLQLinkedFunctions> Tellan4To3ConversionUtility::createLinkedFunctions(
    const TLQ4StaticLinkingDescriptor& descriptor) {
    auto linked = platform::make<TLQLinkedFunctions>();
    linked->functions = createFunctions(descriptor.functionDescriptors);
    linked->privateFunctions = createFunctions(descriptor.privateFunctionDescriptors);
    // Groups stay empty after an error. Going on would put null functions into them, and the
    // comparison below relies on descriptors that are not null, as each null one has left an error
    // by now.
    if (error) return linked;
    // Groups share the functions that are linked, and do not make their own.
    const std::pair<const TLQ4FunctionDescriptors&, const Functions&> all[] = {
        {descriptor.functionDescriptors, linked->functions},
        {descriptor.privateFunctionDescriptors, linked->privateFunctions}};
    // Finds functions by comparing descriptors, not pointers. A member equal to the second of
    // `functionDescriptors` adds the second of `linked->functions`. One that is equal to several
    // adds them all, and one that is equal to none adds nothing and leaves no error.
    const auto addEqual = [&](const TLQ4FunctionDescriptor& wanted, Functions& group) {
        for (const auto& [descriptors, functions] : all) {
            for (std::size_t i = 0; i < functions.size(); ++i) {
                if (descriptors[i]->isEqual(wanted)) group.push_back(functions[i]);
            }
        }
    };
    for (const auto& [name, members] : descriptor.groups) {
        // Indexing creates the group, so it exists under its name even when no member matches.
        auto& group = linked->groups[name];
        for (const auto& member : members) {
            if (member) addEqual(*member, group);
        }
    }
    return linked;
}

// Functions of another class, and null, are left out without an error. The result can be shorter
// than the input, so unlike with `createFunctions`, indices do not correspond.
Functions Tellan4To3ConversionUtility::getBinaryFunctions(
    const std::vector<Ref<_TLQ4BinaryFunction>>& functions) {
    Functions classic;
    for (const auto& function : functions) {
        if (const auto ours = platform::cast<ZarnFenworFamilyBinaryFunction>(function)) {
            classic.push_back(ours->function());
        }
    }
    return classic;
}

void Tellan4To3ConversionUtility::convertStage(
    const TLQ4StaticLinkingDescriptor* staticLinking,
    const TLQ4PipelineStageDynamicLinkingDescriptor* dynamicLinking, TLQPipelineStage& stage) {
    // Must come before the dynamic part, which adds its binary functions to the same object. Done
    // afterwards, this would replace that object and lose them.
    if (staticLinking) stage.linkedFunctions = createLinkedFunctions(*staticLinking);
    if (!dynamicLinking) return;
    stage.maxCallStackDepth = dynamicLinking->maxCallStackDepth;
    stage.preloadedLibraries = dynamicLinking->preloadedLibraries;
    // Leaving early keeps `linkedFunctions` null for a stage that links nothing, instead of giving
    // it an empty object.
    if (dynamicLinking->binaryLinkedFunctions.empty()) return;
    if (!stage.linkedFunctions) stage.linkedFunctions = platform::make<TLQLinkedFunctions>();
    stage.linkedFunctions->binaryFunctions =
        getBinaryFunctions(dynamicLinking->binaryLinkedFunctions);
}

// Null options give an empty list, and archives of another class are left out.
Tellan4To3ConversionUtility::BinaryArchives Tellan4To3ConversionUtility::convertBinaryArchives(
    const TLQ4CompilerTaskOptions* options) {
    BinaryArchives classic;
    if (!options) return classic;
    for (const auto& archive : options->lookupArchives) {
        if (const auto ours = platform::cast<ZarnFenworFamilyArchive_tlqnext>(archive)) {
            classic.push_back(ours->binaryArchive());
        }
    }
    return classic;
}

// ---- Pipelines

void Tellan4To3ConversionUtility::convertCommon(const TLQ4PipelineDescriptor& descriptor,
                                                TLQPipelineSettings& settings) {
    // The archives are those of the converter, the same that functions are looked up in.
    // Everything else comes from the descriptor. Its options are not read here;
    // `convertPipelineOptions` deals with such options on its own.
    settings.binaryArchives = binaryArchives;
    settings.label = descriptor.label;
    settings.resourceIndex = descriptor.resourceIndex;
    settings.forceResourceIndex = descriptor.forceResourceIndex;
}

Ref<TLQComputePipelineDescriptor> Tellan4To3ConversionUtility::createTLQComputePipelineDescriptor(
    const TLQ4ComputePipelineDescriptor* descriptor,
    const TLQ4PipelineStageDynamicLinkingDescriptor* dynamicLinkingDescriptor) {
    // No descriptor is no error; the caller gets null back.
    if (!descriptor) return nullptr;
    auto classic = platform::make<TLQComputePipelineDescriptor>();
    convertCommon(*descriptor, *classic);
    classic->threadGroupSizeIsMultipleOfThreadExecutionWidth =
        descriptor->threadGroupSizeIsMultipleOfThreadExecutionWidth;
    classic->maxTotalThreadsPerThreadgroup = descriptor->maxTotalThreadsPerThreadgroup;
    classic->requiredThreadsPerThreadgroup = descriptor->requiredThreadsPerThreadgroup;
    classic->supportIndirectCommandBuffers = descriptor->supportIndirectCommandBuffers;
    classic->supportAddingBinaryFunctions = descriptor->supportBinaryLinking;
    // When no function is found, this stays null and may do so without an error, unlike the stages
    // that go through `createOptionalFunction`.
    classic->computeFunction = createFunction(descriptor->computeFunctionDescriptor.get());
    // A compute pipeline has a single stage, so the classic descriptor is itself the stage that is
    // filled in.
    convertStage(descriptor->staticLinkingDescriptor.get(), dynamicLinkingDescriptor, *classic);
    return classic;
}

namespace {

/// Whoever does not blend has no say in how.
void leaveBlendingOut(TLQRenderPipelineColorAttachments& attachments) {
    for (auto& attachment : attachments) {
        if (attachment.blendingState == TLQBlendingStateOn) continue;
        // All members that are not named return to their defaults, so blend factors set on an
        // attachment that does not blend vanish. The new value is complete before it is assigned,
        // which is why it may read from the attachment that it replaces.
        attachment = {.pixelFormat = attachment.pixelFormat,
                      .writeMask = attachment.writeMask,
                      .blendingState = attachment.blendingState};
    }
}

}  // namespace

// Used for whole pipelines and, on its own, for specialization. Blending is passed on as it was
// given; `convertShading` tidies it afterwards.
TLQRenderPipelineSettings Tellan4To3ConversionUtility::convertTargets(
    const TLQ4ShadingPipelineDescriptor& descriptor) {
    TLQRenderPipelineSettings settings;
    settings.colorAttachments = descriptor.colorAttachments;
    settings.colorAttachmentMappingState = descriptor.colorAttachmentMappingState;
    // Depth and stencil formats are not taken from the descriptor. They are marked as
    // unspecialized instead.
    settings.depthAttachmentPixelFormat = TLQPixelFormatUnspecializedDepth;
    settings.stencilAttachmentPixelFormat = TLQPixelFormatUnspecializedStencil;
    settings.rasterSampleCount = descriptor.rasterSampleCount;
    settings.colorSampleCount = descriptor.colorSampleCount;
    return settings;
}

// Tells a stage that is not wanted from one that failed. Without a descriptor, null is a fine
// answer. With one, null leaves an error such as "objectFunction must not be nil", unless a more
// exact reason is there already.
Ref<_TLQFunction> Tellan4To3ConversionUtility::createOptionalFunction(
    const TLQ4FunctionDescriptor* descriptor, const char* member) {
    auto function = createFunction(descriptor);
    if (descriptor && !function) keepFirst(pipelineError(std::string(member) + " must not be nil"));
    return function;
}

// The part that render and mesh pipelines have in common: targets, shared settings and the
// fragment stage. As it creates the fragment function before callers turn to their own stages, an
// error there takes precedence over theirs.
TLQRenderPipelineSettings Tellan4To3ConversionUtility::convertShading(
    const TLQ4ShadingPipelineDescriptor& descriptor,
    const TLQ4RenderPipelineDynamicLinkingDescriptor* linking) {
    constexpr std::uint64_t enabled = 1;
    auto settings = convertTargets(descriptor);
    leaveBlendingOut(settings.colorAttachments);
    convertCommon(descriptor, settings);
    // These states are numbers in the descriptor and flags in the classic settings. Values other
    // than 1 turn into false.
    settings.alphaToCoverageState = descriptor.alphaToCoverageState == enabled;
    settings.alphaToOneState = descriptor.alphaToOneState == enabled;
    settings.isRasterizationEnabled = descriptor.isRasterizationEnabled;
    settings.maxVertexAmplificationCount = descriptor.maxVertexAmplificationCount;
    settings.supportIndirectCommandBuffers = descriptor.supportIndirectCommandBuffers;
    settings.fragmentFunction =
        createOptionalFunction(descriptor.fragmentFunctionDescriptor.get(), "fragmentFunction");
    settings.fragment.supportAddingBinaryFunctions = descriptor.supportFragmentBinaryLinking;
    // Without `linking` the stage still gets its static part. The same holds for the other stages.
    convertStage(descriptor.fragmentStaticLinkingDescriptor.get(),
                 linking ? linking->fragmentLinkingDescriptor.get() : nullptr, settings.fragment);
    return settings;
}

Ref<TLQRenderPipelineDescriptor> Tellan4To3ConversionUtility::createTLQRenderPipelineDescriptor(
    const TLQ4RenderPipelineDescriptor& descriptor,
    const TLQ4RenderPipelineDynamicLinkingDescriptor* linking) {
    auto classic = platform::make<TLQRenderPipelineDescriptor>();
    // The settings are a base of the classic descriptor and are replaced as a whole, label and
    // archives included. Anything set in them before this line would be lost.
    static_cast<TLQRenderPipelineSettings&>(*classic) = convertShading(descriptor, linking);
    classic->inputPrimitiveTopology = descriptor.inputPrimitiveTopology;
    classic->vertexFunction = createFunction(descriptor.vertexFunctionDescriptor.get());
    classic->vertex.supportAddingBinaryFunctions = descriptor.supportVertexBinaryLinking;
    convertStage(descriptor.vertexStaticLinkingDescriptor.get(),
                 linking ? linking->vertexLinkingDescriptor.get() : nullptr, classic->vertex);
    return classic;
}

Ref<TLQMeshRenderPipelineDescriptor>
Tellan4To3ConversionUtility::createTLQMeshRenderPipelineDescriptor(
    const TLQ4MeshRenderPipelineDescriptor& descriptor,
    const TLQ4RenderPipelineDynamicLinkingDescriptor* linking) {
    auto classic = platform::make<TLQMeshRenderPipelineDescriptor>();
    static_cast<TLQRenderPipelineSettings&>(*classic) = convertShading(descriptor, linking);
    classic->payloadMemoryLength = descriptor.payloadMemoryLength;
    classic->maxTotalThreadgroupsPerMeshGrid = descriptor.maxTotalThreadgroupsPerMeshGrid;
    classic->maxTotalThreadsPerObjectThreadgroup = descriptor.maxTotalThreadsPerObjectThreadgroup;
    classic->maxTotalThreadsPerMeshThreadgroup = descriptor.maxTotalThreadsPerMeshThreadgroup;
    classic->requiredThreadsPerObjectThreadgroup = descriptor.requiredThreadsPerObjectThreadgroup;
    classic->requiredThreadsPerMeshThreadgroup = descriptor.requiredThreadsPerMeshThreadgroup;
    classic->objectThreadgroupSizeIsMultipleOfThreadExecutionWidth =
        descriptor.objectThreadgroupSizeIsMultipleOfThreadExecutionWidth;
    classic->meshThreadgroupSizeIsMultipleOfThreadExecutionWidth =
        descriptor.meshThreadgroupSizeIsMultipleOfThreadExecutionWidth;

    // A mesh pipeline may do without an object stage, so a missing descriptor is accepted here.
    // The mesh function below goes through plain `createFunction`, which does not add an error for
    // null by itself.
    classic->objectFunction =
        createOptionalFunction(descriptor.objectFunctionDescriptor.get(), "objectFunction");
    classic->object.supportAddingBinaryFunctions = descriptor.supportObjectBinaryLinking;
    convertStage(descriptor.objectStaticLinkingDescriptor.get(),
                 linking ? linking->objectLinkingDescriptor.get() : nullptr, classic->object);
    classic->meshFunction = createFunction(descriptor.meshFunctionDescriptor.get());
    classic->mesh.supportAddingBinaryFunctions = descriptor.supportMeshBinaryLinking;
    convertStage(descriptor.meshStaticLinkingDescriptor.get(),
                 linking ? linking->meshLinkingDescriptor.get() : nullptr, classic->mesh);
    return classic;
}

Ref<TLQTileRenderPipelineDescriptor>
Tellan4To3ConversionUtility::createTLQTileRenderPipelineDescriptor(
    const TLQ4TileRenderPipelineDescriptor& descriptor,
    const TLQ4RenderPipelineDynamicLinkingDescriptor* dynamicLinkingDescriptor) {
    auto classic = platform::make<TLQTileRenderPipelineDescriptor>();
    convertCommon(descriptor, *classic);
    // Only pixel formats are carried over; blending and write masks are not. The classic array
    // sets the bound, so the one in the descriptor must have at least as many entries.
    for (std::size_t i = 0; i < classic->colorAttachments.size(); ++i) {
        classic->colorAttachments[i].pixelFormat = descriptor.colorAttachments[i].pixelFormat;
    }
    classic->sampleCount = descriptor.rasterSampleCount;
    classic->maxTotalThreadsPerThreadgroup = descriptor.maxTotalThreadsPerThreadgroup;
    classic->threadgroupSizeMatchesTileSize = descriptor.threadgroupSizeMatchesTileSize;
    classic->tileFunction = createFunction(descriptor.tileFunctionDescriptor.get());
    classic->supportAddingBinaryFunctions = descriptor.supportBinaryLinking;
    convertStage(
        descriptor.staticLinkingDescriptor.get(),
        dynamicLinkingDescriptor ? dynamicLinkingDescriptor->tileLinkingDescriptor.get() : nullptr,
        *classic);
    return classic;
}

// ---- Options

std::uint64_t Tellan4To3ConversionUtility::convertPipelineOptions(
    const TLQ4PipelineOptions* options, TLQPipelineSettings& settings) {
    // Null leaves the settings untouched and sets no bits. Otherwise the result is split: bits are
    // returned, for the caller to store, while compiler keys go straight into `settings`.
    if (!options) return 0;
    using Options = TLQ4PipelineOptions;
    constexpr std::uint64_t reflection = 3;
    constexpr std::pair<bool Options::*, std::uint64_t> bits[] = {
        {&Options::enablePerformanceStatistics, TLQPipelineOptionPerformanceStatistics},
        {&Options::enablePostVertexDump, TLQPipelineOptionPostVertexDump},
        {&Options::enablePostMeshDump, TLQPipelineOptionPostMeshDump},
        {&Options::enableResourcePatchingInstrumentation,
         TLQPipelineOptionResourcePatchingInstrumentation},
        {&Options::enableResourceUsageInstrumentation,
         TLQPipelineOptionResourceUsageInstrumentation},
    };
    // Keeps the two lowest bits, which go into the mask at the same place. A value of 6 gives 2,
    // so stray higher bits cannot turn on other options.
    std::uint64_t mask = options->shaderReflection & reflection;
    if (isValidated(options)) mask |= TLQPipelineOptionShaderValidation;
    for (const auto& [isWanted, bit] : bits) {
        if (options->*isWanted) mask |= bit;
    }

    // To the compiler, a key alone says it.
    const auto tellCompiler = [&](bool isWanted, const char* key) {
        // Indexing is enough to create the entry. An option that is not wanted must not be touched
        // at all, since an entry of any value would count.
        if (isWanted) settings.gpuCompilerSPIOptions[key];
        return isWanted;
    };
    // This one is told twice, as a bit in the mask through the table above and as a key for the
    // compiler.
    tellCompiler(options->enablePostMeshDump, "enable-post-mesh-dump-instrumentation");
    tellCompiler(options->enableAccelerationStructureViewerInstrumentation,
                 "enable-acceleration-structure-viewer-intersect-instrumentation");
    if (const auto& checks = options->shaderValidationConfig) {
        using Checks = TLQ4ShaderValidationConfig;
        constexpr std::pair<bool Checks::*, const char*> keys[] = {
            {&Checks::enableBoundsChecking, "enable-bounds-checking"},
            {&Checks::enableThreadgroupMemoryChecks, "enable-threadgroup-memory-checks"},
            {&Checks::enableTextureChecks, "enable-texture-checks"},
            {&Checks::enableResourceUsageValidation, "enable-resource-usage-validation"},
            {&Checks::enableStackOverflow, "enable-stack-overflow"},
        };
        bool checksAny = false;
        for (const auto& [isWanted, key] : keys) {
            // `|=` evaluates the call each time. With `||` the first check that is on would keep
            // the keys of all later ones from being set.
            checksAny |= tellCompiler((*checks).*isWanted, key);
        }
        // A configuration with every check off asks for no validation, and this key says so.
        // Without a configuration neither this key nor those of the checks are set.
        tellCompiler(!checksAny, "disable-shader-validation");
    }
    // Zero stands for no limit of its own, and the key is then left out.
    if (options->maxNumRegisters != 0) {
        settings.driverCompilerOptions["maxNumRegisters"] = options->maxNumRegisters;
    }
    return mask;
}

}  // namespace Zarn
