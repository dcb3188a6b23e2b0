import type { InlineExtension } from '@earendil-works/pi-coding-agent';
import { REDACTED } from './model-fetch.ts';

/**
 * Answers come a few letters at a time, so that a key which a server repeats may be whole only at the end. The SDK stores a
 * message after this.
 */
export function createSecretFilter(secret: string): InlineExtension {
  const inJson = JSON.stringify(secret).slice(1, -1);
  return {
    name: 'marrovek-secret-filter',
    hidden: true,
    factory: (agent) =>
      void agent.on('message_end', ({ message }) => {
        const text = JSON.stringify(message);
        if (!text.includes(inJson)) return undefined;
        return { message: JSON.parse(text.replaceAll(inJson, REDACTED)) as typeof message };
      }),
  };
}
