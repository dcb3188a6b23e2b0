import type { ViewerBridge } from '#shared/desktop-bridge/viewer-bridge.ts';
import { createMemberForms } from './members/member-forms.ts';

defineBridge((kit) => {
  const { message, request } = createMemberForms(kit);
  const nothing = () => ({});
  const viewer: ViewerBridge = {
    version: 1,
    document: { getMeta: request('viewer-pack:document-get-meta', nothing) },
    resource: {
      open: request('viewer-pack:resource-open', nothing),
      readRange: request('viewer-pack:resource-read-range'),
      createRangeUrl: request('viewer-pack:resource-create-range-url', (handle) => ({ handle })),
      close: request('viewer-pack:resource-close', (handle) => ({ handle })),
    },
    ui: {
      setState: message('viewer-pack:ui-set-state'),
      getTheme: request('viewer-pack:ui-get-theme', nothing),
    },
  };
  kit.publish('marrovekViewer', viewer);
});
