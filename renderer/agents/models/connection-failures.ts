/*
 * Turns the error code of a model connection into the id of the text that the user gets to read.
 * The table is looked up by code, and whatever it lacks gets one general text, so a caller need
 * not deal with a missing message.
 */
import type { PageMessageId } from '#localization/message-ids.ts';
import type { ModelConnectionErrorCode } from '#shared/agents/models/connection-error.ts';

/**
 * Partial, so a code without an entry still compiles and is left to the fallback in failureText.
 * Several codes can share a text: REDIRECT_REJECTED, ENDPOINT_ERROR, INVALID_RESPONSE and
 * RESPONSE_TOO_LARGE all lead to the one about the answer, so the text alone does not tell which
 * of them occurred.
 */
const MESSAGES: Partial<Record<ModelConnectionErrorCode, PageMessageId>> = {
  INVALID_URL: 'settings.modelConnections.error.address',
  HTTPS_REQUIRED: 'settings.modelConnections.error.https',
  INVALID_CONFIGURATION: 'settings.modelConnections.error.name',
  INVALID_CONTEXT: 'settings.modelConnections.error.context',
  INVALID_KEY: 'settings.modelConnections.error.key',
  KEY_CONFIRMATION_REQUIRED: 'settings.modelConnections.error.keyAgain',
  SECURE_STORAGE_UNAVAILABLE: 'settings.modelConnections.error.keyring',
  CREDENTIAL_UNAVAILABLE: 'settings.modelConnections.error.keyUnreadable',
  CREDENTIAL_REQUIRED: 'settings.modelConnections.error.keyMissing',
  AUTHENTICATION_FAILED: 'settings.modelConnections.error.keyRefused',
  NETWORK_ERROR: 'settings.modelConnections.error.unreachable',
  TIMEOUT: 'settings.modelConnections.error.silent',
  ENDPOINT_NOT_FOUND: 'settings.modelConnections.error.noList',
  REDIRECT_REJECTED: 'settings.modelConnections.error.answer',
  ENDPOINT_ERROR: 'settings.modelConnections.error.answer',
  INVALID_RESPONSE: 'settings.modelConnections.error.answer',
  RESPONSE_TOO_LARGE: 'settings.modelConnections.error.answer',
  CONFIGURATION_CONFLICT: 'settings.modelConnections.error.changed',
  CONNECTION_NOT_FOUND: 'settings.modelConnections.error.changed',
  CONNECTION_LIMIT: 'settings.modelConnections.error.limit',
  VERIFICATION_FAILED: 'settings.modelConnections.error.verification',
  QUOTA_EXCEEDED: 'settings.modelConnections.error.quota',
  SERVER_FAILED: 'settings.modelConnections.error.serverFailed',
  CERTIFICATE_REFUSED: 'settings.modelConnections.error.certificate',
  CANCELLED: 'settings.modelConnections.error.changed',
  BUSY: 'settings.modelConnections.error.busy',
  RUNTIME_CLEANUP_FAILED: 'settings.modelConnections.error.stillUsed',
  STORE_INVALID: 'settings.modelConnections.error.store',
};

/** What has happened, and what the user can do about it. */
export function failureText(code: ModelConnectionErrorCode): PageMessageId {
  // TIMEOUT has an entry and gives the text ending in silent; a code without one gives the text
  // ending in other, never undefined.
  return MESSAGES[code] ?? 'settings.modelConnections.error.other';
}
