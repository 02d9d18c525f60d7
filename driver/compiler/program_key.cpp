/*
 * Turns program keys into the word streams that compilers read, and maps keys of the driver's tile
 * programs to general ones that can serve in their place. ProgramKey::serialize opens a stream
 * with the program's token, lets the concrete key append its records through addRecords, and
 * closes it with an end token. A key without state yields just those two tokens.
 */
#include "driver/compiler/program_key.h"

#include <cstring>

#include "driver/common/bits.h"

namespace Zarn {

KeyStream::KeyStream(_CorvicStreamToken program)
    : _words{ProgramKeyWord{}.set<ProgramKeyWord::Program>(std::uint64_t(program)).raw()} {}

// The program token is word 0, so the first header is word 1 and its payload starts at word 2.
// Even-sized records keep later payloads at even words too, which is 8-byte alignment within the
// stream.
void KeyStream::add(_CorvicStreamToken record, const void* bytes, std::size_t size) {
    const auto header = _words.size();
    // With its header, a record has an even number of words.
    const auto payload = header + 1;
    // Eight bytes of state need 4 + 8 = 12, rounded up to 16: four words, the last one padding.
    // resize() zeroes it, so equal states give equal streams.
    _words.resize(header + roundUp(sizeof(std::uint32_t) + size, 8) / sizeof(std::uint32_t));
    // Needs the new size: End is the index of the word after this record, counted from the start
    // of the stream. A first record of 4 bytes has End 3.
    _words[header] = KeyRecordHeader{}
                         .set<KeyRecordHeader::Record>(std::uint64_t(record))
                         .set<KeyRecordHeader::End>(_words.size())
                         .raw();
    std::memcpy(&_words[payload], bytes, size);
}

void KeyStream::addText(_CorvicStreamToken record, std::string_view text) {
    if (!text.empty()) add(record, text.data(), text.size());
}

// Meant to be called once, as the last step; another call would append a second end token.
Ref<platform::Data> KeyStream::finish() {
    _words.push_back(std::uint32_t(_CorvicStreamToken::end));
    return platform::Data::copy(_words.data(), _words.size() * sizeof(std::uint32_t));
}

Ref<platform::Data> ProgramKey::serialize() const {
    KeyStream stream(_program);
    addRecords(stream);
    return stream.finish();
}

// ---- Programs of the driver

void BlitFragmentProgramKey::addRecords(KeyStream& stream) const {
    stream.add(KeyToken::drawBuffers, drawBuffers);
    // The override hides the base version, so without this call the configuration word would be
    // missing from the stream.
    ConfiguredProgramKey::addRecords(stream);
}

void BlitComputeProgramKey::addRecords(KeyStream& stream) const {
    stream.add(KeyToken::drawBuffers, drawBuffers);
    ConfiguredProgramKey::addRecords(stream);
}

void BackgroundObjectProgramKey::addRecords(KeyStream& stream) const {
    stream.add(KeyToken::backgroundObjectState, state);
    stream.add(KeyToken::drawBuffers, drawBuffers);
}

// Starts from a default key and carries over just the sample count and the use of slabs, so passes
// that differ in other ways share one program.
BackgroundObjectProgramKey BackgroundObjectProgramKey::general() const {
    using Common = DrawBuffersInCommon;
    BackgroundObjectProgramKey general;
    general.state.set<BackgroundObjectWord::General>();
    general.drawBuffers.common.set<Common::SpillsKnown>()
        .set<Common::ColorSampleCountLog2>(drawBuffers.common.get<Common::ColorSampleCountLog2>())
        .set<Common::UsesSlabs>(drawBuffers.common.get<Common::UsesSlabs>());
    return general;
}

// The general key states that spills are known and leaves them unset, so a pass that spills, or
// might, can't use it.
bool BackgroundObjectProgramKey::allowsGeneral() const {
    using Common = DrawBuffersInCommon;
    const auto& common = drawBuffers.common;
    return common.get<Common::SpillsKnown>() && !common.get<Common::Spills>() &&
           state.get<BackgroundObjectWord::RenderTargetMode>() == 0;
}

bool BackgroundObjectProgramKey::isPrecompiledToPipelineCache() const {
    return isGeneral() || *this == BackgroundObjectProgramKey();
}

void EndOfTileProgramKey::addRecords(KeyStream& stream) const {
    stream.add(KeyToken::endOfTileState, state);
}

EndOfTileProgramKey EndOfTileProgramKey::general() const {
    using Store = EndOfTileStore;
    // All that it knows of a pass: whether targets were spilled, and whether they have companions.
    EndOfTileProgramKey general;
    // Folds all stores into the first. If store 2 has block 3 and store 5 a companion, store 0
    // ends up with block 1 and a companion. `slots` stay zero, so a key with a slot bit set is
    // never general itself.
    auto& any = general.state.stores[0];
    for (const auto& store : state.stores) {
        if (store.get<Store::Block>() != 0) any.set<Store::Block>(1);
        if (store.get<Store::HasCompanion>()) any.set<Store::HasCompanion>();
    }
    general.state.pass.set<EndOfTilePass::General>();
    return general;
}

bool EndOfTileProgramKey::allowsGeneral() const {
    return !state.pass.get<EndOfTilePass::Software>() && !state.pass.get<EndOfTilePass::Bit24>();
}

bool EndOfTileProgramKey::isPrecompiledToPipelineCache() const {
    return isGeneral() || *this == EndOfTileProgramKey();
}

// ---- Libraries

void DynamicLibraryKey::addRecords(KeyStream& stream) const {
    // The record has two words; the second is zero.
    stream.add(KeyToken::dynamicLibraryState, std::array<std::uint32_t, 2>{options.raw()});
}

void StatelessPSODynamicLibraryKey::addRecords(KeyStream& stream) const {
    stream.add(KeyToken::statelessLibraryState, state);
}

}  // namespace Zarn
