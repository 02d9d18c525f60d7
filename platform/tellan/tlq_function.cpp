#include "platform/tellan/tlq_function.h"

#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <optional>
#include <random>

#include "platform/gpu/stand_in.h"
#include "platform/runtime/sha256.h"
#include "platform/tellan/tlq_pipeline_descriptors.h"

using platform::Data;
using platform::FunctionDescription;

namespace {

// Both the hash and serialized() use these bytes, so a change in how members are written changes
// the identity of functions too.
std::vector<std::uint8_t> contentOf(const FunctionDescription& description) {
    platform::members::Serializer serializer;
    serializer.writeMembers(description);
    return serializer.bytes();
}

TLQIdentifier digest(const void* bytes, std::size_t size) {
    platform::Sha256 sha;
    sha.update(bytes, size);
    return sha.finish();
}

TLQIdentifier digestOf(const FunctionDescription& description) {
    const auto content = contentOf(description);
    return digest(content.data(), content.size());
}

}  // namespace

// ---- Functions

_TLQFunction::_TLQFunction(FunctionDescription description, const GantrelTellanDevice* owner)
    : description(std::move(description)),
      _owner(owner),
      _bitCodeHash(digestOf(this->description)) {
    // The parameter of the same name has been moved from by now, so the member must be read
    // instead.
    const auto& about = this->description;
    if (!about.runs) return;
    platform::gpu::addStandIn(standInNumber(),
                              {about.name, about.buffers, about.runs, about.threadgroupBytes,
                               about.threadBytes, about.simdGroupBytes});
}

_TLQFunction::_TLQFunction(Ref<_TLQFunction> original)
    : description(original->description),
      _original(std::move(original)),
      _bitCodeHash(_original->_bitCodeHash) {}

std::uint32_t _TLQFunction::standInNumber() const {
    if (!description.runs) return 0;
    std::uint32_t number;
    std::memcpy(&number, _bitCodeHash.data(), sizeof number);
    return number | 1;
}

Ref<Data> _TLQFunction::serialized() const {
    const auto content = contentOf(description);
    return Data::copy(content.data(), content.size());
}

_TLQFunction::DriverData _TLQFunction::driverData() const {
    std::lock_guard lock(_mutex);
    return _driverData;
}

// Merges instead of replacing: a null member of the argument leaves the stored one alone. Replaced
// values end up in the parameter, which outlives the lock.
void _TLQFunction::setDriverData(DriverData data) {
    using D = DriverData;
    std::lock_guard lock(_mutex);
    for (const auto member :
         {&D::vendorPrivate, &D::precompiledOutput, &D::debugInstrumentationData}) {
        if (data.*member) std::swap(_driverData.*member, data.*member);  // released unlocked
    }
}

Ref<TLQLinkedFunctions> TLQLinkedFunctions::copy() const {
    auto copy = platform::make<TLQLinkedFunctions>();
    copy->functions = functions;
    copy->binaryFunctions = binaryFunctions;
    copy->privateFunctions = privateFunctions;
    copy->groups = groups;
    return copy;
}

// ---- Libraries

Ref<TLQLibrary> TLQLibrary::describe(TLQHeld<GantrelTellanDevice> device,
                                     std::vector<FunctionDescription> descriptions) {
    auto library = Ref<TLQLibrary>::adopt(new TLQLibrary);
    library->_device = std::move(device);
    std::vector<std::uint8_t> hashes;
    for (auto& description : descriptions) {
        const auto& function = library->_functions.emplace_back(
            platform::make<_TLQFunction>(std::move(description), library->device()));
        hashes.insert(hashes.end(), function->bitCodeHash().begin(), function->bitCodeHash().end());
    }
    // Hashes the function hashes in their order, so the same functions listed differently give
    // another UUID.
    library->_libraryUUID = digest(hashes.data(), hashes.size());
    return library;
}

// The functions are shared with the original library, but the cache of specialized functions is
// not taken over; the copy starts its own.
Ref<TLQLibrary> TLQLibrary::copy() const {
    auto copy = Ref<TLQLibrary>::adopt(new TLQLibrary);
    copy->_device = _device;
    copy->_functions = _functions;
    copy->_libraryUUID = _libraryUUID;
    copy->label = label;
    copy->installName = installName;
    return copy;
}

// Each call makes a new function object that has the library's own as its original. With duplicate
// names the first one wins; an unknown name gives null.
Ref<_TLQFunction> TLQLibrary::newFunctionWithName(const std::string& name) const {
    for (const auto& function : _functions) {
        if (function->name() == name) return platform::make<_TLQFunction>(function);
    }
    return nullptr;
}

// The description must be finished before the function is made, because the constructor takes the
// hash that serves as cache key. Without a new name or constants, the description stays that of
// the general function.
Ref<_TLQFunction> TLQLibrary::newSpecializedFunction(
    const _TLQFunction& general, const TLQFunctionDescriptor& descriptor) const {
    auto description = general.description;
    if (!descriptor.specializedName.empty()) description.name = descriptor.specializedName;
    if (!descriptor.constantValues.empty()) {
        const auto constants = platform::valueHash(descriptor.constantValues);
        description.madeOf.push_back(digest(&constants, sizeof constants));
    }
    // Made ahead of the lock, so that hashing does not hold up other threads. If an equal function
    // is already known, this one is dropped.
    auto original = platform::make<_TLQFunction>(std::move(description), device());

    std::lock_guard lock(_mutex);
    // Creates an empty entry for a new hash. That and an expired entry both fail to lock below,
    // and are then filled with the new function.
    auto& known = _specialized[original->bitCodeHash()];
    if (auto earlier = known.lock()) return platform::make<_TLQFunction>(std::move(earlier));
    known = original;
    // Entries are weak and do not keep functions alive, so dead ones are swept out here. The new
    // entry survives because the local reference still holds its function; it may be moved only
    // afterwards.
    std::erase_if(_specialized, [](const auto& entry) { return entry.second.expired(); });
    return platform::make<_TLQFunction>(std::move(original));
}

// ---- Files

namespace {

void append(std::vector<std::uint8_t>& file, const void* bytes, std::size_t size) {
    const auto* first = static_cast<const std::uint8_t*>(bytes);
    file.insert(file.end(), first, first + size);
}

// Writes the size as eight bytes in the byte order of the machine, then the content: 3 bytes of
// data take 11 in the file. Null is written as size 0, like empty data.
void append(std::vector<std::uint8_t>& file, const Ref<Data>& data) {
    const std::uint64_t size = data ? data->size() : 0;
    append(file, &size, sizeof size);
    if (data) append(file, data->bytes(), data->size());
}

/// Reads a file from its front; stops at the first thing that is not whole.
class FileReader {
public:
    explicit FileReader(std::span<const std::uint8_t> file) : _rest(file) {}

    bool atEnd() const { return _rest.empty(); }
    // Checks the size before copying; on failure, neither the destination nor the position has
    // changed.
    bool bytes(void* destination, std::uint64_t size) {
        if (size > _rest.size()) return false;
        std::memcpy(destination, _rest.data(), size);
        _rest = _rest.subspan(size);
        return true;
    }
    // The size is compared with what is left after the size field itself, before anything is
    // copied. Size 0 succeeds but leaves the destination as it was, so a fresh reference stays
    // null.
    bool data(Ref<Data>& destination) {
        std::uint64_t size = 0;
        if (!bytes(&size, sizeof size) || size > _rest.size()) return false;
        if (size) destination = Data::copy(_rest.data(), size);
        _rest = _rest.subspan(size);
        return true;
    }

private:
    std::span<const std::uint8_t> _rest;
};

// No value means that the file could not be opened; an empty file gives an empty vector.
std::optional<std::vector<std::uint8_t>> readFile(const std::string& path) {
    std::error_code ignored;
    // A folder opens like a file, but throws when it is read.
    if (std::filesystem::is_directory(path, ignored)) return std::nullopt;
    std::ifstream file(path, std::ios::binary);
    if (!file.is_open()) return std::nullopt;
    return std::vector<std::uint8_t>{std::istreambuf_iterator<char>(file), {}};
}

/// Where links lead, also when nothing is there yet.
std::filesystem::path placeOf(std::filesystem::path path) {
    constexpr int mostLinks = 40;  // that the system follows
    std::error_code ignored;
    for (int i = 0; i < mostLinks && std::filesystem::is_symlink(path, ignored); ++i) {
        // A relative target counts from the folder of the link, while an absolute one replaces the
        // whole path: "a/link" leading to "b/x" gives "a/b/x", leading to "/c" gives "/c".
        path = path.parent_path() / std::filesystem::read_symlink(path, ignored);
    }
    return path;
}

/// Gives a new file the rights of the one that it is to replace, if there is one, and to its group
/// and its owner, each where that is allowed: whoever belongs to the group may do the first.
void takeOverRights(const std::filesystem::path& file, const std::filesystem::path& replaced) {
    struct stat old;
    if (stat(replaced.c_str(), &old) != 0) return;
    // An id of -1 leaves that part unchanged. Two separate calls let the group change even where
    // changing the owner is refused.
    std::ignore = chown(file.c_str(), uid_t(-1), old.st_gid);
    std::ignore = chown(file.c_str(), old.st_uid, gid_t(-1));
    // Comes last, because a change of owner or group can clear the set-user-ID and set-group-ID
    // bits.
    std::ignore = chmod(file.c_str(), old.st_mode);
}

bool write(std::ofstream file, const std::vector<std::uint8_t>& content) {
    file.write(reinterpret_cast<const char*>(content.data()), std::streamsize(content.size()));
    // Closing flushes what is still buffered, so a full disk may show only here. The state must be
    // checked after it.
    file.close();
    return file.good();
}

/// For folders that take no new file. Where the new content finds no room, the old one comes back.
bool writeOver(const std::filesystem::path& place, const std::vector<std::uint8_t>& content) {
    // Must come before the stream below is opened, since opening it empties the file.
    const auto before = readFile(place);
    if (write(std::ofstream(place, std::ios::binary), content)) return true;
    if (before) write(std::ofstream(place, std::ios::binary), *before);
    return false;
}

/// What was there before stays until the new content is whole. None where the folder does not allow
/// that.
std::optional<bool> replaceFile(const std::filesystem::path& place,
                                const std::vector<std::uint8_t>& content) {
    // In containers that share a folder, processes may have the same number.
    static std::atomic<unsigned> count{std::random_device{}()};
    // For "x.bin", process 12 and count 7 this is "x.bin.12.7". It lies in the same folder because
    // a rename does not work across file systems.
    const auto beside =
        place.string() + '.' + std::to_string(getpid()) + '.' + std::to_string(count++);
    std::ofstream file(beside, std::ios::binary);
    if (!file.is_open()) return std::nullopt;
    std::error_code failure;
    const bool isWhole = write(std::move(file), content);
    if (isWhole) {
        // Done before the rename, so that the file never appears in its final place with the wrong
        // rights.
        takeOverRights(beside, place);
        std::filesystem::rename(beside, place, failure);
        if (!failure) return true;
    }
    std::filesystem::remove(beside, failure);
    // No value tells the caller to try overwriting, because only the folder or the rename stood in
    // the way. False means that the content itself could not be written, and the old file is left
    // as it is.
    return isWhole ? std::nullopt : std::optional(false);
}

bool writeFile(const std::string& path, const std::vector<std::uint8_t>& content,
               Ref<TLQError>* error) {
    const auto place = placeOf(path);
    std::error_code ignored;
    // Starts as false, so that a target such as a device goes straight to the error. After the
    // block it always holds a value.
    std::optional<bool> isWritten = false;
    if (!std::filesystem::is_other(place, ignored)) {  // such as a device
        isWritten = replaceFile(place, content);
        if (!isWritten) isWritten = writeOver(place, content);
    }
    if (!*isWritten) {
        return TLQSetError(error, TLQLibraryErrorDomain, 3, "cannot write \"" + path + '"');
    }
    if (error) *error = nullptr;
    return true;
}

}  // namespace

// ---- Dynamic libraries

bool _TLQDynamicLibrary::initWithLibrary(TLQLibrary* library, Ref<Data> binaryData,
                                         TLQHeld<GantrelTellanDevice> device, Ref<TLQError>*) {
    // Always succeeds. Without a library, the install name and label keep their values.
    _device = std::move(device);
    _binaryData = std::move(binaryData);
    if (library) {
        installName = library->installName;
        label = library->label;
    }
    return true;
}

// A file holds the install name and the image, each behind its size.

bool _TLQDynamicLibrary::initWithURL(const std::string& url, TLQHeld<GantrelTellanDevice> device,
                                     std::uint64_t, Ref<TLQError>* error) {
    _device = std::move(device);
    const auto file = readFile(url);
    // A file that cannot be read becomes an empty span, on which the first read fails, so missing
    // and malformed files end in the same error. The span points into the vector above, which must
    // outlive the reader.
    FileReader reader(file ? *file : std::span<const std::uint8_t>());
    Ref<Data> name;
    // The name may be empty, but the image may not, and bytes left over after it make the file
    // invalid.
    if (!reader.data(name) || !reader.data(_binaryData) || !_binaryData || !reader.atEnd()) {
        return TLQSetError(error, TLQLibraryErrorDomain, 2, '"' + url + "\" is no dynamic library");
    }
    if (name) installName.assign(name->bytes(), name->bytes() + name->size());
    return true;
}

bool _TLQDynamicLibrary::serializeToURL(const std::string& url, Ref<TLQError>* error) const {
    std::vector<std::uint8_t> content;
    // The order must match initWithURL. A name of 3 bytes and an image of 5 make 8 + 3 + 8 + 5 =
    // 24 bytes.
    append(content, Data::copy(installName.data(), installName.size()));
    append(content, _binaryData);
    return writeFile(url, content, error);
}

// ---- Archives

bool _TLQBinaryArchive::initWithDevice(TLQHeld<GantrelTellanDevice> device,
                                       TLQBinaryArchiveDescriptor* descriptor,
                                       Ref<TLQError>* error) {
    _device = std::move(device);
    // Without a URL the archive starts empty, which is no error.
    if (!descriptor || descriptor->url.empty()) return true;
    const auto file = readFile(descriptor->url);
    if (!file || !load(*file)) {
        return TLQSetError(error, TLQLibraryErrorDomain, 2,
                           "\"" + descriptor->url + "\" is no binary archive");
    }
    return true;
}

TLQArchiveReply _TLQBinaryArchive::newArchiveReplyForPipelineFunctionWithDescriptor(
    platform::Object* functionDescriptor, std::uint64_t functionType,
    const TLQIdentifier& functionID) const {
    const auto* const asked = dynamic_cast<TLQCompileFunctionRequestData*>(functionDescriptor);
    // A compile request works out its own key from the function ID; with any other descriptor, or
    // null, the ID itself is the key.
    const auto identifier = asked ? asked->archiveIdentifier(functionID) : functionID;
    std::lock_guard lock(_mutex);
    const auto entry = _entries.find(identifier);
    // An entry of another type counts as not found.
    if (entry == _entries.end() || entry->second.type != functionType) {
        return {.isError = true, .errorMessage = "the archive does not hold this function"};
    }
    return {.type = functionType,
            .binary = entry->second.image,
            .reflectionBlock = entry->second.reflection};
}

// The identifier is used as it is, so it must already be the key that a lookup arrives at. An
// earlier entry under it is replaced. An image is needed if the archive is to be read back from a
// file, as load refuses entries without one.
void _TLQBinaryArchive::store(const TLQIdentifier& functionID, std::uint64_t functionType,
                              Ref<Data> image, Ref<Data> reflection) {
    std::lock_guard lock(_mutex);
    _entries[functionID] = {functionType, std::move(image), std::move(reflection)};
}

// A file is a run of entries: identifier, type, then image and reflection behind their sizes.
bool _TLQBinaryArchive::load(std::span<const std::uint8_t> file) {
    // Works without the mutex, so it fits only the setup, before other threads know the archive.
    // An empty file is a valid archive without entries. If an identifier repeats, the later entry
    // wins; on failure, entries read so far remain.
    FileReader reader(file);
    while (!reader.atEnd()) {
        TLQIdentifier identifier;
        Entry entry;
        if (!reader.bytes(identifier.data(), identifier.size()) ||
            !reader.bytes(&entry.type, sizeof entry.type) || !reader.data(entry.image) ||
            !entry.image || !reader.data(entry.reflection)) {
            return false;
        }
        _entries[identifier] = std::move(entry);
    }
    return true;
}

bool _TLQBinaryArchive::serializeToURL(const std::string& url, Ref<TLQError>* error) const {
    std::vector<std::uint8_t> content;
    {
        // The lock covers only the gathering of bytes, not the slow writing of the file. Fields
        // must go out in the order in which load reads them. Pipeline descriptors are not written.
        std::lock_guard lock(_mutex);
        for (const auto& [identifier, entry] : _entries) {
            append(content, identifier.data(), identifier.size());
            append(content, &entry.type, sizeof entry.type);
            append(content, entry.image);
            append(content, entry.reflection);
        }
    }
    return writeFile(url, content, error);
}

namespace {

// Tries each kind in turn by dynamic cast and gives null if none fits. The copy loses its list of
// archives, so that a recorded descriptor holds on to none, not even the one recording it.
template <class... Kinds>
Ref<platform::Object> copyWithoutArchives(const platform::Object* descriptor) {
    Ref<platform::Object> result;
    const auto take = [&]<class Kind>(const Kind* known) {
        if (!known) return;
        const auto copy = known->copy();
        copy->binaryArchives.clear();
        result = copy;
    };
    (take(dynamic_cast<const Kinds*>(descriptor)), ...);
    return result;
}

}  // namespace

void _TLQBinaryArchive::storePipelineDescriptor(const platform::Object* descriptor) {
    auto copy =
        copyWithoutArchives<TLQComputePipelineDescriptor, TLQRenderPipelineDescriptor,
                            TLQMeshRenderPipelineDescriptor, TLQTileRenderPipelineDescriptor>(
            descriptor);
    std::lock_guard lock(_mutex);
    // A null descriptor or one of another kind is recorded as null, so users of the list must
    // expect that.
    _pipelineDescriptors.push_back(std::move(copy));
}

std::vector<Ref<platform::Object>> _TLQBinaryArchive::pipelineDescriptors() const {
    // Only the list is copied under the lock; the descriptors in it are shared with the caller.
    std::lock_guard lock(_mutex);
    return _pipelineDescriptors;
}
