/*
 * Ties the start of a project to its channels: both questions about a location go without a
 * payload, while creating and cloning pass on their argument unchanged.
 */
import type { ProjectEntryBridge } from '#shared/projects/project-entry-bridge.ts';
import type { MemberForms } from './member-forms.ts';

export function projectEntryMembers({ request, inquiry }: MemberForms): ProjectEntryBridge {
  return {
    selectLocalProjectLocation: inquiry('workspace:select-project-location-current'),
    getDefaultLocalProjectLocation: inquiry('workspace:default-project-location-current'),
    createLocalProject: request('workspace:create-project-current'),
    cloneRepository: request('workspace:clone-repository-current'),
  };
}
