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

/** For `catch`: which step has failed. Whatever it did, a full disk is what its user can do something about. */
export function failStep(step: 'download' | 'archive', signal: AbortSignal): (cause: unknown) => never {
  return (cause) => {
    signal.throwIfAborted();
    const code = codeOf(cause) ?? '';
    if (['ENOSPC', 'EDQUOT'].includes(code)) throw new ActivationError('storage', { cause });
    throw new ActivationError(code === 'DOWNLOAD_DAMAGED' ? 'integrity' : step, { cause });
  };
}
