/*
 * Carries back-office answers as plain records: brokerage notes, account statements, income from
 * corporate events, brokerage of a period and treasury-bond data. An outer record names the
 * broker, and the account where there is one, and holds a list of line records that cannot be
 * traced to their document once taken out of it. Amounts on notes and statements are Currency
 * without an initialiser here, so their starting value is whatever that type sets, while numbers,
 * flags and dates start at zero.
 */
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/Currency.h"
#include "core/GlobalTimeUtilsU.h"
#include "records/RoutingCodes.h"

// The documents of the back office and of the treasury-bond service.
namespace kestro {

// An outcome with no document attached: the code, a text and the ids to match it to its request.
struct KrellBackOfficeMsgResultRec {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  TOrderEventStatus ResultCode{};
  std::string strMessage;
  TMessageID nMessageID{};
};

// ---- Brokerage notes

struct KrellNotasListReturnRec {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  // Only the days, kept apart by market; the notes themselves come in KrellNotasReturnRec.
  std::vector<TDateTime> arBovespaDates, arBMFDates;  // days that have one
  TMessageID nMessageID{};
};

// Who sends a note, as it stands at its head.
struct KrellNotaCorretora {
  // KrellBalanceReturnRec declares the same broker fields on its own instead of deriving from this
  // struct, so a change here does not reach it.
  std::string strCorretoraNome, strCorretoraEndereco, strCorretoraEnderecoComp, strCorretoraTelefone,
      strCorretoraInternet, strCorretoraCNPJ, strCorretoraOuvidoria, strCorretoraCartaPatente,
      strCorretoraEmail, strCorretoraEmailOuvidoria, strCorretoraNum, strCorretoraLogoURL;
};

struct KrellBMFNotaLineRec {
  uint8_t chCV = 0;  // bought or sold
  std::string strMercadoria;
  TDateTime dtVencimento = 0;
  int64_t nQtd = 0;
  Currency curPrecoAjuste;
  std::string strTipoNegocio;
  Currency curValorOperacao, curTaxaOperacional;
};

struct KrellBMFNotaRec : KrellNotaCorretora {
  int32_t nNotaNumber = 0;
  TDateTime dtDate = 0;
  std::string strNomeCliente, strEndereco, strCEP, strCidade, strCPF, strCodCliente;
  std::vector<KrellBMFNotaLineRec> lstLines;
  // Totals are stored beside the lines, not computed from them; code that alters lstLines leaves
  // these figures as they were.
  Currency curVendaDisponivel, curCompraDisponivel, curVendaOpcoes, curCompraOpcoes, curValorNegocios,
      curIRRF, curIRRFDayTrade, curTaxaOperacional, curTaxaRegistroBMF, curTaxaBMFEmol, curOutrosCustos,
      curISS, curAjustePosicao, curAjusteDayTrade, curTotalDespesas, curOutros, curIRRFCorretagem,
      curTotalContaInvestimento, curTotalContaNormal, curTotalLiquido, curTotalLiquidoNota;
};

struct KrellBovespaNotaLineRec {
  uint8_t chQ = 0;
  std::string strNegociacao;
  uint8_t chCV = 0;  // bought or sold
  std::string strTipoMercado, strPrazo, strTitulo, strObs;
  int64_t nQtd = 0;
  Currency curPreco, curValorOp;
};

// Shares only the broker's head with the BMF note. Its lines and totals are of other types and
// names, so code for one kind does not serve the other.
struct KrellBovespaNotaRec : KrellNotaCorretora {
  int32_t nNotaNumber = 0;
  TDateTime dtDate = 0, dtLiquidacao = 0;
  std::string strNomeCliente, strEndereco, strEnderecoComp, strTelefone, strCPF, strCodCliente, strAssessor;
  bool bContaInvestimento = false, bPessoaVinculada = false;
  std::vector<KrellBovespaNotaLineRec> lstLines;
  Currency curVendaVista, curCompraVista, curOpcoesCompras, curOpcoesVendas, curComprasFuturo,
      curVendasFuturo, curAjusteDia, curAjustePosicao, curAjusteDayTrade, curValorOperacoes,
      curCBLCValorLiqOperacoes, curCBLCTaxaLiq, curCBLCTaxaRegistro, curCBLCTotal, curSOMATaxaOpcoesFuturo,
      curSOMATaxaANA, curSOMAEmolumentos, curSOMATotal, curCorretagem, curISS, curTotalCorretagem, curLiquido,
      curIRRFDayTradeBase, curIRRFDayTradeProjecao;
};

struct KrellNotasReturnRec {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  // Of both markets, when the server had something to say of them.
  std::optional<std::vector<KrellBMFNotaRec>> lstBMFNotas;
  // An absent list and an empty one differ: absent means nothing was said of this market, empty
  // that there are no notes in the answer. Check for a value before going through it.
  std::optional<std::vector<KrellBovespaNotaRec>> lstBovespaNotas;
  uint8_t nBolsa = 0;  // what subscribers are told of: 'F' or 'B', and the day
  TDateTime dtDate = 0;
  TMessageID nMessageID{};
};

// ---- Statements, income from corporate events, brokerage of a period

struct KrellExtratoCCLineRec {
  // A movement has two dates of its own, apart from the period given in KrellExtratoCCReturnRec.
  TDateTime dtMov = 0, dtLiq = 0;
  std::string strHistorico;
  Currency curValue;
};

struct KrellExtratoCCReturnRec {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  TDateTime dtDateStart = 0, dtDateEnd = 0;
  std::string strCorretoraLogoURL, strNomeCliente, strEndereco, strEnderecoComp, strAssessor;
  std::vector<KrellExtratoCCLineRec> lstItems;
  Currency curInicial, curInicialDisponivel;
  TMessageID nMessageID{};
};

struct KrellProventosLineRecord {
  std::string strClientCode, strDescription, strTicker;
  // 32 bits here, while the note lines count in 64; a larger quantity has to be checked before it
  // is stored.
  int32_t nQtd = 0;
  Currency curValueProv, curValueIR, curValueLiqPrev;
  TDateTime dtDataLiq = 0;
};

struct KrellProventosReturnRec {
  TBrokerID nBrokerID{};
  std::string strAccountID, strBrokerURL;
  std::vector<KrellProventosLineRecord> lstProventos;
  TMessageID nMessageID{};
};

struct KrellCorretagemLineRecord {
  std::string strAccount, strName;
  Currency curValueOp, curValueBrokerage;
};

// Names a broker but no account: the account stands on each line, so one answer can cover several.
struct KrellCorretagemReturnRec {
  TBrokerID nBrokerID{};
  std::string strBrokerURL;
  std::vector<KrellCorretagemLineRecord> lstCorretagem;
  TMessageID nMessageID{};
};

// ---- Treasury bonds

struct TesouroMarketRec {
  int32_t nCode = 0;
  TDateTime dtStart = 0, dtEnd = 0, dtExtension = 0;
  int32_t nExtension = 0, nSuspended = 0;
};

// Describes the bond as the service offers it; what an account holds of it is in
// TesouroUserTitleRec.
struct TesouroTitleRec {
  int32_t nMarket = 0, nCode = 0;
  std::string strName;
  int32_t nTypeCode = 0;
  std::string strTypeName;
  int32_t nSELIC = 0;
  std::string strISIN;
  TDateTime dtEmission = 0, dtExpiration = 0;
  int32_t nBusiness = 0;
  // Prices are doubles like the quantities, whereas the value of a holding in TesouroUserTitleRec
  // is Currency; moving amounts between them means a conversion.
  double sQntAvailableBuy = 0, sQntAvailableSell = 0, sBaseValue = 0, sBuyValue = 0, sTaxBuyValue = 0,
         sSellValue = 0, sTaxSellValue = 0;
  int32_t nIndexerCode = 0;
  std::string strIndexerName;
};

// Unlike KrellBackOfficeMsgResultRec it names neither broker nor account, so the message id is all
// that links it to a request.
struct TesouroResultMessage {
  TOrderEventStatus ResultCode{};
  TMessageID nMessageID{};
  std::string strMessage;
};

struct TesouroInfoRec {
  // Spelled nBrokerId here and nBrokerID in the other records of this header, which matters to
  // code that relies on the member name.
  TBrokerID nBrokerId{};
  std::string strBrokerName, strBrokerFullName;
};

}  // namespace kestro
