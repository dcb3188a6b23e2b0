/** What can go wrong with a model connection. A page is told the code alone, and has the words for it. */
export const MODEL_CONNECTION_ERRORS = [
  'INVALID_CONNECTION',
  'INVALID_CONFIGURATION',
  'INVALID_URL',
  'INVALID_CONTEXT',
  'INVALID_KEY',
  'HTTPS_REQUIRED',
  'KEY_CONFIRMATION_REQUIRED',
  'CONNECTION_NOT_FOUND',
  'CONFIGURATION_CONFLICT',
  'CONNECTION_LIMIT',
  'CATALOG_UNAVAILABLE',
  'MODEL_REQUIRED',
  'MODEL_UNAVAILABLE',
  'MODEL_VERIFICATION_REQUIRED',
  'CONTEXT_REQUIRED',
  'SERVER_TOOLS_MUST_BE_DISABLED',
  'VERIFICATION_FAILED',
  'QUOTA_EXCEEDED',
  'SERVER_FAILED',
  'CERTIFICATE_REFUSED',
  'CREDENTIAL_REQUIRED',
  'CREDENTIAL_UNAVAILABLE',
  'SECURE_STORAGE_UNAVAILABLE',
  'RUNTIME_CLEANUP_FAILED',
  'STORE_INVALID',
  'NETWORK_ERROR',
  'TIMEOUT',
  'CANCELLED',
  'INVALID_RESPONSE',
  'RESPONSE_TOO_LARGE',
  'AUTHENTICATION_FAILED',
  'ENDPOINT_NOT_FOUND',
  'ENDPOINT_ERROR',
  'REDIRECT_REJECTED',
  'LEASE_REVOKED',
  'AUTHORITY_REQUIRED',
  'BUSY',
  'MODEL_BINDING_CHANGED',
  /** All else, whose own words could repeat what a server has answered. */
  'OPERATION_FAILED',
] as const;

export type ModelConnectionErrorCode = (typeof MODEL_CONNECTION_ERRORS)[number];

/** Agents that work with model connections have further codes of their own. */
export function connectionError(code: string): Error & { readonly code: string } {
  return Object.assign(new Error(`Model connection: ${code}`), { code });
}

export function knownErrorCode(error: unknown): ModelConnectionErrorCode {
  const code = (error as { readonly code?: unknown } | null | undefined)?.code;
  return MODEL_CONNECTION_ERRORS.find((known) => known === code) ?? 'OPERATION_FAILED';
}
