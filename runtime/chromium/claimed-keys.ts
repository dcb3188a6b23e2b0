import type { KeyPress, Off, Page } from '../port.ts';
import { isSameKey } from '../same-key.ts';
import { RUNTIME_CHANNELS } from '../socket-messages.ts';
import type { DocumentLinks } from './document-links.ts';

type Claim = { readonly keys: readonly KeyPress[]; listener(key: KeyPress): void };

/**
 * `Page.claimKeys`. The engine delivers a key without waiting for this process, so the page's bridge holds the
 * claimed ones back from a list that it gets beforehand; each new document asks for it.
 */
export function createKeyClaims({ requests, send }: DocumentLinks) {
  const claims = new WeakMap<Page, readonly Claim[]>();
  const claimsOf = (page: Page) => claims.get(page) ?? [];
  const keysOf = (page: Page) => claimsOf(page).flatMap(({ keys }) => keys.map((key) => ({ ...key })));

  requests.handle(RUNTIME_CHANNELS.claimedKeys, ({ page }) => keysOf(page));
  requests.on(RUNTIME_CHANNELS.claimedKey, ({ page }, payload) => {
    const pressed = payload as unknown as KeyPress;
    for (const { keys, listener } of claimsOf(page)) {
      if (keys.some((key) => isSameKey(key, pressed))) listener(pressed);
    }
  });

  function change(page: Page, next: readonly Claim[]): void {
    claims.set(page, next);
    send(page, RUNTIME_CHANNELS.claimedKeys, keysOf(page));
  }

  return function claimKeys(page: Page, keys: readonly KeyPress[], listener: (key: KeyPress) => void): Off {
    const claim: Claim = { keys, listener };
    change(page, [...claimsOf(page), claim]);
    return () => {
      if (claimsOf(page).includes(claim)) {
        change(
          page,
          claimsOf(page).filter((other) => other !== claim),
        );
      }
    };
  };
}
