import { describeError } from '#shared/describe-error.ts';

/** For logs and windows: whatever looks like a key is left out. */
export function safeErrorMessage(error: unknown, fallback = 'Cloud authentication failed.'): string {
  return (describeError(error) || fallback)
    .replace(/[\w-]{20,}\.[\w-]{20,}\.[\w-]{20,}/g, '[redacted-token]')
    .replace(/(refresh_token|code_verifier|access_token)=?[^\s&]*/gi, '$1=[redacted]');
}
