#pragma once

#include "net/ClientDataTypesU.h"
#include "records/ReplayRecords.h"

namespace kestro {

// Compares stored series with what the server has, on a thread of its own, which ends with the object. Any
// thread may call it.
class IDataChecker {
 public:
  virtual ~IDataChecker() = default;
  virtual void LoginResult(const TServerExchanges& arExchanges) = 0;
  virtual void CheckDataSerie(DataSerieChecksumRequest Request) = 0;
  // The answer of the server; the series has been saved since.
  virtual void AddChecksumResult(const DataSerieChecksumRequest& Request, DataSerieChecksumAssetRec Result,
                                 bool bIsIndex) = 0;
  virtual void ClearChecksum(const TServerExchanges& arExchanges) = 0;
};

}  // namespace kestro
