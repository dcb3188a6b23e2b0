import type { Page } from '#runtime/port.ts';
import { webEmbedBridge } from '#shared/previews/preview-bridge.ts';
import { parseWebEmbedAddress } from '#shared/previews/web-embed-address.ts';
import { parseWebEmbedScope } from '#shared/previews/web-embed-scope.ts';
import { parseViewPlace } from '#shared/windows/view-place.ts';
import { answerRequests, tellPage } from '../../page-bridge.ts';
import type { TrustedIpcMain } from '../../trusted-ipc.ts';
import { createWebEmbed, type WebEmbed, type WebEmbedSetup } from './web-embed.ts';

const MAX_EMBEDS = 32;
const MAX_EMBEDS_OF_PAGE = 8;

/** Shows pages of the web over the documents that name them. The page below says where. */
export function startWebEmbeds({ ipc, ...setup }: WebEmbedSetup & { readonly ipc: TrustedIpcMain }): void {
  const embeds = new Map<string, WebEmbed & { readonly owner: Page }>();
  const find = (owner: Page, id: unknown) => {
    const embed = embeds.get(String(id));
    return embed?.owner === owner ? embed : undefined;
  };

  answerRequests(ipc, webEmbedBridge, {
    markdownWebEmbed: {
      async create({ page: owner }, { id, href, place, capability }) {
        parseWebEmbedScope(capability);
        const address = parseWebEmbedAddress(href);
        const parsed = parseViewPlace(place);
        const window = setup.runtime.windowOf(owner);
        if (typeof id !== 'string' || embeds.has(id) || !address || !parsed || !window) {
          throw new Error('This page can’t be shown.');
        }
        const own = [...embeds.values()].filter((each) => each.owner === owner);
        if (embeds.size >= MAX_EMBEDS || own.length >= MAX_EMBEDS_OF_PAGE) {
          throw new Error('Too many pages of the web are open.');
        }
        const embed = createWebEmbed(setup, window, address, () => {
          embeds.delete(id);
          tellPage(owner, webEmbedBridge.markdownWebEmbed.onEnded, { id });
        });
        embeds.set(id, { ...embed, owner });
        embed.place(parsed);
        try {
          await embed.load();
        } catch (error) {
          embed.end();
          throw error;
        }
      },
      setBounds({ page }, { id, place }) {
        const parsed = parseViewPlace(place);
        if (parsed) find(page, id)?.place(parsed);
      },
      destroy: ({ page }, { id }) => find(page, id)?.end(),
    },
  });
}
