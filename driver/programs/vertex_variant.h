/// A vertex function, compiled and ready to draw with: of applications, and behind mesh functions.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "driver/programs/user_variant.h"
#include "driver/programs/vertex_outputs.h"

namespace Zarn {

/// What a vertex program says of its outputs to the compiler of the fragment program.
struct VertexProgramVaryings {
    VertexProgramVaryings() = default;
    explicit VertexProgramVaryings(const CorvicDeserializedReply& reply);

    std::string first, second;
};

class VertexProgramVariant final : public UserProgramVariant, public VertexOutputState {
public:
    struct Request {
        ProgramRequest program = {};
        /// The fragment program wants to know which primitive it shades.
        bool passesPrimitiveIdentifier = false;
        /// The second program of a mesh function's image.
        bool isBehindMesh = false;
    };
    /// None when the image breaks its own structure. `original`: what to copy in place of an image.
    static std::unique_ptr<VertexProgramVariant> make(Device& device, Ref<platform::Data> image,
                                                      const Request& request,
                                                      const UserProgramVariant* original = nullptr);
    /// The same program once more, with memory of its own: for whoever wants to link it.
    std::unique_ptr<VertexProgramVariant> clone() const;
    void updateWithRuntimeState(const DynamicLoader::RuntimeState& linked);
    void enumResources(const std::function<void(GantrelTellanResource&)>& visit) const override;

    // ---- What draws copy

    using Token = VDMEncoderGen4::VsStateToken;
    /// `provokingVertexMode`: 0 to 2.
    const Token& token(bool rasterizes, unsigned provokingVertexMode) const {
        return _tokens[2 * provokingVertexMode + rasterizes];
    }
    /// The same for draws of indirect command buffers; only of programs that can run from them.
    const Token& executeIndirectToken(bool rasterizes, unsigned provokingVertexMode) const {
        return _executeIndirectTokens[2 * provokingVertexMode + rasterizes];
    }
    const std::uint64_t dirtyGroups;  ///< see dirty_arguments.h

    // ---- What pipelines ask

    const VertexProgramVaryings varyings;
    /// Empty unless fragment programs must look for their inputs again.
    const VertexOutputLocations outputLocations;

    /// Of functions that run behind the tessellator.
    struct PostTessellation {
        std::int32_t patchKind = 0;   ///< 0: triangles, 1: quadrangles
        std::int32_t factorStep = 0;  ///< of the factors: 2 and 3 step per instance
        std::int32_t mode = 0;        ///< 0 for ordinary functions
        bool flag = false;
    } postTessellation;

private:
    VertexProgramVariant(ProgramParts& parts, const Request& request, VertexOutputs outputs);

    const Request _request;
    std::vector<Token> _tokens, _executeIndirectTokens;
};

namespace Fenwo {
using VertexProgramVariant = Zarn::VertexProgramVariant;
}

}  // namespace Zarn
