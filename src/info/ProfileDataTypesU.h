#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "records/CodeTable.h"

// Requests for the user's configuration files, which the Info server keeps by type and name, and its answers.
namespace kestro {

enum class TProfileGetStatus : uint8_t {
  pgsError,
  pgsNotFound,
  pgsFound,
  pgsEqualVersion,
  pgsFoundOlderVersion,
  pgsFoundBySubscription,
};
enum class TProfileFileStatus : uint8_t { psfNormal, psfDeleted };

enum class TProfileDeviceType : uint8_t {
  Desktop = 0,
  MobileIOS = 1,
  MobileAndroid = 2,
  Web = 3,
  IOSBig = 4,
  AndroidBig = 5,
  Unknown = 255,
};
inline std::string ProfileDeviceTypeToStr(TProfileDeviceType type) {
  static constexpr TCodeName kNames[] = {{0, "Desktop"}, {1, "MobileIOS"},   {2, "MobileAndroid"}, {3, "Web"},
                                         {4, "IOS Big"}, {5, "Android Big"}, {255, "Unkown"}};
  return CodeToName(kNames, type);
}

// Where else the user is logged in.
struct TLoginCount {
  int32_t nLoginCount = 0;
  std::vector<TProfileDeviceType> arPlatforms;
  std::string strHostNames;
};

struct ProfileGetFileRequest {
  uint8_t nProtocolVersion = 0;
  int64_t nRequestId = 0;
  uint16_t nProfileType = 0;
  uint16_t nFileVersion = 0;
  TDateTime dtDate = 0;

  bool operator==(const ProfileGetFileRequest&) const = default;
};

struct ProfilePutFileRequest {
  uint8_t nProtocolVersion = 0;
  int64_t nRequestId = 0;
  uint16_t nProfileType = 0;
  uint16_t nFileVersion = 0;
  std::string strProfileName;
  std::string msContent;
  std::string strDeviceName;
  TProfileDeviceType nDeviceType{};
};

struct ProfileDeleteFileRequest {
  uint8_t nProtocolVersion = 0;
  int64_t nRequestId = 0;
  uint16_t nProfileType = 0;
  uint16_t nFileVersion = 0;
  std::string strProfileName;
  std::string strDeviceName;
  TProfileDeviceType nDeviceType{};
};

struct ProfileHasFilesFileRequest {
  uint8_t nProtocolVersion = 0;
  int64_t nRequestId = 0;
};

struct ProfileSubscribersRequest {
  uint8_t nProtocolVersion = 0;
  int64_t nRequestId = 0;
  std::string strProfiles;
};

struct ProfileGetFileResult {
  uint16_t nFileVersion = 0;
  std::string strProfileName;
  int64_t nRequestId = 0;
  TProfileGetStatus Status{};
  TDateTime dtDate = 0;
  int32_t nTotalContentLength = 0;
  uint16_t nContentLength = 0;  // of the last part
  std::string arrContent;       // what came of the file, which may be less than it holds
  std::string strDeviceName;
  TProfileDeviceType nDeviceType{};
  bool bLastProfile = false;  // of a series
  TProfileFileStatus FileStatus{};
};

// Answers an upload or a deletion.
struct ProfileActionResult {
  uint16_t nFileVersion = 0;
  int64_t nRequestId = 0;
  uint8_t Status = 0;
  TDateTime dtDate = 0;
};

}  // namespace kestro
