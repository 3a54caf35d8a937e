#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// Every text that a host can see: error messages, names of properties, captions. "%1" marks where a
// text takes its argument.
namespace tv {

// Empty for id 0 and for an id that has no text. All texts are US English so far, whatever the
// language asked for.
std::u16string loadMessage(std::uint32_t id, std::u16string_view languageTag = {});

// The ids of the texts that errors are reported with.
namespace message {
inline constexpr std::uint32_t readOnlyProperty = 122;
inline constexpr std::uint32_t connectionIsClosed = 124;
inline constexpr std::uint32_t noDatabaseDll = 125;
inline constexpr std::uint32_t alreadyInCollection = 126;
inline constexpr std::uint32_t rowsetIsEmpty = 128;
inline constexpr std::uint32_t pastEndOfRowset = 129;
inline constexpr std::uint32_t itemNotRemovable = 181;
inline constexpr std::uint32_t propertyNotAvailable = 182;
inline constexpr std::uint32_t fileNotCreated = 192;
inline constexpr std::uint32_t fileNotWritten = 193;
inline constexpr std::uint32_t fileNotRead = 194;
inline constexpr std::uint32_t databaseDllNotLoaded = 212;
inline constexpr std::uint32_t rowsetIsClosed = 213;
inline constexpr std::uint32_t expressionsNotSupported = 214;
inline constexpr std::uint32_t groupingNotPossible = 218;
inline constexpr std::uint32_t joinTypeDiffers = 222;
inline constexpr std::uint32_t fileNotAccessed = 223;
inline constexpr std::uint32_t endOfFile = 224;
inline constexpr std::uint32_t endOfRecord = 225;
inline constexpr std::uint32_t saveInProgress = 226;
inline constexpr std::uint32_t noDestination = 227;
inline constexpr std::uint32_t loadInProgress = 228;
inline constexpr std::uint32_t noSource = 229;
inline constexpr std::uint32_t xmlNotLoaded = 230;
inline constexpr std::uint32_t invalidXml = 231;
inline constexpr std::uint32_t writeOnlyValue = 232;
inline constexpr std::uint32_t objectNotPersistable = 233;
inline constexpr std::uint32_t objectNotSaved = 234;
inline constexpr std::uint32_t expression = 235;
inline constexpr std::uint32_t invalidAlias = 240;
inline constexpr std::uint32_t linkCycle = 242;
inline constexpr std::uint32_t manyToOneLinks = 246;
inline constexpr std::uint32_t compressionFailed = 254;
inline constexpr std::uint32_t forwardOnlyRowset = 255;
inline constexpr std::uint32_t commandSyntax = 256;
inline constexpr std::uint32_t encodingFailed = 257;
inline constexpr std::uint32_t encryptionFailed = 258;
inline constexpr std::uint32_t newerFormat = 259;
inline constexpr std::uint32_t disconnectedSemlarView = 292;
inline constexpr std::uint32_t invalidEnterpriseSession = 1002;
inline constexpr std::uint32_t invalidRepositoryObject = 1003;
inline constexpr std::uint32_t semlarViewLink = 1011;  // %1: which one
inline constexpr std::uint32_t disconnectedReport = 1012;
inline constexpr std::uint32_t connectionNotOpened = 1015;
inline constexpr std::uint32_t notForThisConnection = 1016;
inline constexpr std::uint32_t noMetaDataService = 1021;
inline constexpr std::uint32_t semlarViewNotLoaded = 1022;
inline constexpr std::uint32_t semlarViewNotProcessed = 1023;
inline constexpr std::uint32_t objectIsBusy = 1100;
inline constexpr std::uint32_t unsafeParameterText = 1101;
inline constexpr std::uint32_t outOfMemory = 1102;
inline constexpr std::uint32_t parameterBesideField = 1103;
inline constexpr std::uint32_t queryWithoutFields = 1104;
inline constexpr std::uint32_t fileExists = 1105;
inline constexpr std::uint32_t noSavedRowset = 1106;
inline constexpr std::uint32_t commandHasRun = 1107;
inline constexpr std::uint32_t damagedData = 1108;
inline constexpr std::uint32_t noSuchTable = 1109;
inline constexpr std::uint32_t noSuchDataFile = 1110;
inline constexpr std::uint32_t unknownDataFile = 1111;
inline constexpr std::uint32_t unknownLogonProperties = 1112;
inline constexpr std::uint32_t noSuchColumn = 1113;
inline constexpr std::uint32_t streamNotRead = 1114;
inline constexpr std::uint32_t streamNotWritten = 1115;
inline constexpr std::uint32_t unreadableList = 1116;
inline constexpr std::uint32_t unreadableDataFile = 1117;
inline constexpr std::uint32_t binaryValue = 1118;
inline constexpr std::uint32_t unsuitedLink = 1120;
inline constexpr std::uint32_t parameterWithoutValue = 1130;
inline constexpr std::uint32_t unsuitedParameter = 1131;
inline constexpr std::uint32_t noRoomForFile = 1140;
inline constexpr std::uint32_t noRoomInFolder = 1141;
inline constexpr std::uint32_t folderNotWritable = 1142;
inline constexpr std::uint32_t temporaryFileNotRead = 1143;
inline constexpr std::uint32_t tooManyLinks = 1144;
inline constexpr std::uint32_t rowsAreLate = 1145;  // a source is to give them now, but goes on executing
inline constexpr std::uint32_t passwordNotDeciphered = 1150;
inline constexpr std::uint32_t driverGaveNoRowset = 1170;
}  // namespace message

}  // namespace tv
