/*
 * Builds the `themes` group: listing, creating and opening the directory carry no payload, while
 * the native menu gets a reduced copy of the themes.
 */
import {
  THEME_CREATE_CHANNEL,
  THEME_LIST_CHANNEL,
  THEME_OPEN_DIRECTORY_CHANNEL,
  THEME_SELECTION_REQUESTED_CHANNEL,
  THEME_SYNC_NATIVE_MENU_CHANNEL,
} from '#shared/appearance/appearance-channels.ts';
import type { ThemeBridge } from '#shared/appearance/theme-bridge.ts';
import { fieldsOf } from '#shared/fields.ts';
import type { MemberForms } from './member-forms.ts';

export function themeMembers({ inquiry, request, guardedSubscription }: MemberForms): ThemeBridge {
  // For the menu, `requiredTargets` is left out altogether unless it is an array, whereas `themes`
  // then becomes an empty list. Each theme is cut down to its id, name and targets.
  return {
    themes: {
      list: inquiry(THEME_LIST_CHANNEL),
      openDirectory: inquiry(THEME_OPEN_DIRECTORY_CHANNEL),
      create: inquiry(THEME_CREATE_CHANNEL),
      syncNativeMenu: request(THEME_SYNC_NATIVE_MENU_CHANNEL, ({ pack, requiredTargets, themes }) => ({
        pack,
        ...(Array.isArray(requiredTargets) && { requiredTargets }),
        themes: Array.isArray(themes) ? themes.map(({ id, name, targets }) => ({ id, name, targets })) : [],
      })),
      onSelectionRequested: guardedSubscription(THEME_SELECTION_REQUESTED_CHANNEL, (payload) => {
        const { kind, themeId } = fieldsOf(payload);
        // Null is no event, so the listener hears nothing of a payload that does not fit: `{ kind:
        // 'pack', themeId: 3 }` is dropped.
        return kind === 'pack' && typeof themeId === 'string' ? { kind, themeId } : null;
      }),
    },
  };
}
