import type { BridgeKit } from '#runtime/port.ts';
import type { ThemeBridge } from '#shared/desktop-bridge/theme-bridge.ts';
import { fieldsOf } from '#shared/fields.ts';
import type { MemberForms } from './member-forms.ts';

export function themeMembers(kit: BridgeKit, { inquiry, request }: MemberForms): ThemeBridge {
  return {
    themes: {
      list: inquiry('theme:list'),
      openDirectory: inquiry('theme:open-directory'),
      create: inquiry('theme:create'),
      syncNativeMenu: request('theme:sync-native-menu', ({ pack, requiredTargets, themes }) => ({
        pack,
        ...(Array.isArray(requiredTargets) && { requiredTargets }),
        themes: Array.isArray(themes) ? themes.map(({ id, name, targets }) => ({ id, name, targets })) : [],
      })),
      onSelectionRequested: (listener) => {
        if (typeof listener !== 'function') return () => {};
        return kit.on('theme:selection-requested', (payload) => {
          const { kind, themeId } = fieldsOf(payload);
          if (kind === 'pack' && typeof themeId === 'string') listener({ kind, themeId });
        });
      },
    },
  };
}
