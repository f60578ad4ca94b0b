/*
 * Pairs each failure that the data source can report with an SQLSTATE and a message key, so that
 * the code which detects a failure only names a constant. HVException takes such a constant,
 * passes its state and key on to ErrorException, and adds the parameters of the message. The
 * constants are grouped by the phase in which they arise, from reading the settings through
 * connecting to fetching values. They are compile-time constants, so they hold no changing state
 * and can be used from any thread.
 */
#pragma once

#include "Support/Exceptions/DiagState.h"

namespace Kovra::Halvo {

// Identifies an error or a warning by its SQLSTATE and the key of its message in HVMessages.xml.
struct HVError {
  // Applications branch on the state rather than on the text, so changing one can alter how they
  // react, for example whether they reconnect after 08S01.
  Support::DiagState state;
  // The compiler can't check the key against the message file, so a misspelled one shows up only
  // when the error is reported.
  const char16_t* key;
};

// The errors and warnings of the Drill data source, for use with HVException.
namespace HVErrors {

// Connection settings.
inline constexpr HVError kEmptySetting{Support::DIAG_GENERAL_ERROR, u"HVConnectionError"};
inline constexpr HVError kInvalidSetting{Support::DIAG_GENERAL_ERROR, u"HVClientInvalidSetting"};
inline constexpr HVError kInsideAdvancedProperties{Support::DIAG_GENERAL_ERROR,
                                                   u"HVInsideAdvancedProperties"};
inline constexpr HVError kOutsideAdvancedProperties{Support::DIAG_GENERAL_ERROR,
                                                    u"HVOutsideAdvancedProperties"};
inline constexpr HVError kInDriverWideSettings{Support::DIAG_GENERAL_ERROR, u"HVInDriverWideSettings"};
inline constexpr HVError kEntryIgnored{Support::DIAG_GENERAL_ERROR, u"HVEntryIgnored"};
inline constexpr HVError kInvalidTimezone{Support::DIAG_GENERAL_ERROR,
                                          u"HVInvalidTimestampTZDisplayTimezone"};
inline constexpr HVError kUnknownAuthenticationType{Support::DIAG_GENERAL_ERROR, u"HVUnknownAuthMech"};
inline constexpr HVError kQorvSaslNotSupported{Support::DIAG_GENERAL_ERROR, u"HVQorvSaslNotSupported"};
// Unlike the other settings errors, this one has the state for a rejected authorization, so
// applications treat it like a failed login.
inline constexpr HVError kKerberosPluginConflict{Support::DIAG_28000, u"HVAuthKerberosPlugin"};
inline constexpr HVError kTlsNotSupported{Support::DIAG_GENERAL_ERROR, u"HVSslNotSupported"};
inline constexpr HVError kSaslEncryptionNotSupported{Support::DIAG_GENERAL_ERROR,
                                                     u"HVSaslEncryptionNotSupported"};

// The setup window.
inline constexpr HVError kNoWindow{Support::DIAG_IM008, u"HVNoWindow"};
// Has the same state as kNoWindow, so only the key tells the two apart.
inline constexpr HVError kNoWindowForSettings{Support::DIAG_IM008, u"HVNoWindowForSettings"};
inline constexpr HVError kCatalogListFailed{Support::DIAG_GENERAL_ERROR, u"HVCatalogError"};
inline constexpr HVError kSchemaListFailed{Support::DIAG_GENERAL_ERROR, u"HVSchemaError"};

// Connecting.
inline constexpr HVError kServerUnreachable{Support::DIAG_08S01, u"HVClientConnectionFailure"};
inline constexpr HVError kHostNotFound{Support::DIAG_08S01, u"HVClientHostnameResolutionFailure"};
inline constexpr HVError kZooKeeperFailed{Support::DIAG_08S01, u"HVClientZookeeperFailure"};
inline constexpr HVError kHandshakeFailed{Support::DIAG_08S01, u"HVClientHandshakeFailure"};
// HYT00 stands for an expired timeout, which lets an application tell a slow server from the
// broken link of 08S01.
inline constexpr HVError kHandshakeTimeout{Support::DIAG_HYT00, u"HVClientHandshakeTimeout"};
inline constexpr HVError kBadRpcVersion{Support::DIAG_08S01, u"HVClientBadRPCVersion"};
inline constexpr HVError kAuthenticationFailed{Support::DIAG_28000, u"HVClientAuthenticationFailure"};
inline constexpr HVError kDelegationFailed{Support::DIAG_28000, u"HVClientDelegationFailure"};
inline constexpr HVError kKerberosFailed{Support::DIAG_28000, u"HVClientKerberosFailure"};
inline constexpr HVError kUnknownConnectFailure{Support::DIAG_08S01, u"HVConnectionErrorGen"};

// TLS. DSSslUtils::ThrowTlsVersionError reports a server that doesn't meet Min_TLS.
inline constexpr HVError kTlsConnectionLost{Support::DIAG_08S01, u"DSCurlRecvError"};
inline constexpr HVError kTrustedCertsUnreadable{Support::DIAG_08S01, u"DSCaCertsFileLoadError"};
inline constexpr HVError kCertificateHostMismatch{Support::DIAG_08S01, u"DSServerHostAndCnSubjectMismatch"};
inline constexpr HVError kCertificateNotTrusted{Support::DIAG_08S01, u"DSSslNoCaError"};
inline constexpr HVError kTlsProtocolRejected{Support::DIAG_08S01, u"HVSSLGenericFailure"};

// Requests. ThrowQueryError replaces the SQLSTATE with 08S01 if the connection was lost.
inline constexpr HVError kQueryRejected{Support::DIAG_GENERAL_ERROR, u"HVQueryExecFailure"};
inline constexpr HVError kMetadataRequestFailed{Support::DIAG_GENERAL_ERROR, u"HVMetadataAPIFailure"};
inline constexpr HVError kQueryCanceled{Support::DIAG_HY008, u"HVQueryCancel"};
// Shares HYT00 with kStatementTimeout, so an application handles both alike and only the message
// differs.
inline constexpr HVError kQueryTimeout{Support::DIAG_HYT00, u"HVQueryTimeout"};
inline constexpr HVError kStatementTimeout{Support::DIAG_HYT00, u"HVStatementTimeout"};
inline constexpr HVError kConnectionLost{Support::DIAG_08S01, u"HVCommError"};
inline constexpr HVError kClientOutOfMemory{Support::DIAG_HY001, u"HVClientOutOfMem"};
inline constexpr HVError kOtherQueryFailure{Support::DIAG_GENERAL_ERROR, u"HVQueryMiscFailure"};

// Reading values.
inline constexpr HVError kSchemaChanged{Support::DIAG_GENERAL_ERROR, u"HVSchemaChanged"};
inline constexpr HVError kUnsupportedType{Support::DIAG_GENERAL_ERROR, u"HVUnsupportedDataTypes"};
// States of class 01 are warnings in ODBC, so this one suits PostWarning, whereas the class 22
// states below denote data errors.
inline constexpr HVError kValueTruncated{Support::DIAG_01004, u"HVValueTruncated"};
inline constexpr HVError kDatetimeOverflow{Support::DIAG_22008, u"HVDatetimeOverflow"};
inline constexpr HVError kIntervalOverflow{Support::DIAG_22015, u"HVIntervalOverflow"};

}  // namespace HVErrors
}  // namespace Kovra::Halvo
