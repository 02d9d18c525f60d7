/// What a vertex program hands on, in the words by which the GPU learns of it: the same for those
/// of applications and of the driver.
#pragma once

#include "driver/hardware/primitive_state_words.h"
#include "driver/programs/program_metadata.h"
#include "driver/programs/state_tokens.h"
#include "driver/programs/varying_table.h"
#include "driver/resources/heap.h"

namespace Zarn {

/// As the compiler describes it.
struct VertexOutputs {
    explicit VertexOutputs(const ProgramTables& tables);

    Fenwo::VsStateConfig config;  ///< for the state token
    VaryingWords varyings;
    /// Empty unless fragment programs must look for their inputs again.
    VertexOutputLocations moved;
};

/// What draws copy of it, beside the state token.
class VertexOutputState {
public:
    VertexOutputSelects outputSelects;
    VertexOutputSize outputSize;
    /// To a block of primitive state that tells how many numbers of each kind the outputs have.
    PrimitiveStateAddress outputLayout;
    const VaryingWords& outputCounts() const {
        return *reinterpret_cast<const VaryingWords*>(_layout.cpuAddress());
    }

protected:
    VertexOutputState(Heap& heap, const VertexOutputs& outputs);
    /// Holds that block.
    GantrelTellanResource& outputResource() const { return *_layout.resource(); }

private:
    const HeapBuffer _layout;
};

}  // namespace Zarn
