import type { ActivationErrorCode } from '#shared/agents/activation/activation-snapshot.ts';

/** Why an agent could not be set up. Nothing else of it reaches a page. */
export class ActivationError extends Error {
  override readonly name = 'ActivationError';
  readonly code: ActivationErrorCode;

  constructor(code: ActivationErrorCode, options?: ErrorOptions) {
    super(`Activation failed: ${code}`, options);
    this.code = code;
  }
}
