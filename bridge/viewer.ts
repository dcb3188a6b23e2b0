import { VIEWER_HOST_IPC_CHANNELS, type ViewerHostApiV1 } from '#shared/documents/viewers/viewer-host-api.ts';
import { createMemberForms } from './members/member-forms.ts';

defineBridge((kit) => {
  const { message, request } = createMemberForms(kit);
  const nothing = () => ({});
  const channels = VIEWER_HOST_IPC_CHANNELS;
  const viewer: ViewerHostApiV1 = {
    version: 1,
    document: { getMeta: request(channels.documentGetMeta, nothing) },
    resource: {
      open: request(channels.resourceOpen, nothing),
      readRange: request(channels.resourceReadRange),
      createRangeUrl: request(channels.resourceCreateRangeUrl, (handle) => ({ handle })),
      close: request(channels.resourceClose, (handle) => ({ handle })),
    },
    ui: {
      setState: message(channels.uiSetState),
      getTheme: request(channels.uiGetTheme, nothing),
    },
  };
  kit.publish('marrovekViewer', viewer);
});
