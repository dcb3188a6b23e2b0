/** Why an agent cannot be given a reference. Callers branch on the code. */
export const AGENT_REFERENCE_ERROR_CODES = Object.freeze({
  unauthorized: 'REFERENCE_UNAUTHORIZED',
  unsupportedKind: 'REFERENCE_KIND_UNSUPPORTED',
  missingRuntimeCapability: 'REFERENCE_RUNTIME_CAPABILITY_MISSING',
  modelIncompatible: 'REFERENCE_MODEL_INCOMPATIBLE',
  materializationFailed: 'REFERENCE_MATERIALIZATION_FAILED',
  unverifiedRuntimeVersion: 'REFERENCE_RUNTIME_VERSION_UNVERIFIED',
  limitExceeded: 'REFERENCE_LIMIT_EXCEEDED',
  invalidInput: 'REFERENCE_INPUT_INVALID',
});
type AgentReferenceErrorCode = (typeof AGENT_REFERENCE_ERROR_CODES)[keyof typeof AGENT_REFERENCE_ERROR_CODES];

export class AgentReferenceError extends Error {
  override readonly name = 'AgentReferenceError';
  readonly code: AgentReferenceErrorCode;

  constructor(code: AgentReferenceErrorCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}
