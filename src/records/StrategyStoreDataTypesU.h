#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "records/CodeTable.h"

// Requests to the strategy store, in which users offer their strategies to others.
namespace kestro {

KESTRO_CODES(TMediaType, mtStrategy, mtCoverImage, mtBannerImage, mtGalleryImage);
KESTRO_CODES(TPlanAction, paDelete, paList, paUnlist, paEnable, paDisable, paSignContract);
KESTRO_CODES(TNameType, ntStrategy, ntPlan, ntVideoURL);

struct TUploadMediaReq {
  int64_t nStrategyID = -1;
  std::string strStrategyName;
  TMediaType mtType{};
  std::string strFileName;  // for the server
  std::string strFilePath;  // here
  int64_t nFileSize = 0;
  int64_t nFilePos = 0;  // so much was sent
  std::string arFile;
};

struct TDeleteMediaReq {
  int64_t nStrategyID = -1;
  std::string strFileName;
};

struct TPlanActionRequest {
  int64_t nStrategyID = -1;
  TPlanAction paAction{};
};

struct TNameCheckRequest {
  TNameType ntType{};
  std::string strName;
};

}  // namespace kestro
