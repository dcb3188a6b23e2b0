/*
 * Builds the `projectAppearance` group from the given member forms. Its requests copy only the
 * fields they name, so whatever else the page's object carries stays behind.
 */
import { PROJECT_APPEARANCE_CHANGED_CHANNEL } from '#shared/appearance/appearance-channels.ts';
import type { ProjectAppearanceBridge } from '#shared/appearance/project-appearance-bridge.ts';
import type { MemberForms } from './member-forms.ts';

export function projectAppearanceMembers({
  request,
  guardedSubscription,
}: MemberForms): ProjectAppearanceBridge {
  // `list` bears a missing query and then sends an empty list. The other requests take their
  // argument apart at once, so calling them with nothing rejects before anything is sent.
  return {
    projectAppearance: {
      list: request('project-appearance:list', (query) => ({
        projectIdentities: Array.isArray(query?.projectIdentities) ? query.projectIdentities : [],
      })),
      chooseIcon: request('project-appearance:choose-icon', ({ projectIdentity }) => ({ projectIdentity })),
      resetIcon: request('project-appearance:reset-icon', ({ projectIdentity }) => ({ projectIdentity })),
      setEmoji: request('project-appearance:set-emoji', ({ projectIdentity, emoji }) => ({
        projectIdentity,
        emoji,
      })),
      onChanged: guardedSubscription(PROJECT_APPEARANCE_CHANGED_CHANNEL),
    },
  };
}
