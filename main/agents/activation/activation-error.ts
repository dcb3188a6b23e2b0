import { codeOf } from '#shared/coded-error.ts';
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

/** A step that has failed with this error. Whatever it did, a full disk is what its user can do something about. */
export function failedStep(code: ActivationErrorCode, cause: unknown): ActivationError {
  const isFull = ['ENOSPC', 'EDQUOT'].includes(codeOf(cause) ?? '');
  return new ActivationError(isFull ? 'storage' : code, { cause });
}
