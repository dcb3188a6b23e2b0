import { request, subscription, type MembersOf } from '../bridge-member.ts';
import type { ProjectAppearance, ProjectIconChoice } from './project-appearance.ts';

interface Project {
  readonly projectIdentity: string;
}

/** The pictures and emoji of projects. The page chooses the key under which a project is known. */
export const projectAppearanceBridge = {
  projectAppearance: {
    list: request<{ readonly projectIdentities: readonly string[] }, readonly ProjectAppearance[]>(
      'project-appearance:list',
    ),
    /** Asks the user for a picture. */
    chooseIcon: request<Project, ProjectIconChoice>('project-appearance:choose-icon'),
    resetIcon: request<Project, ProjectAppearance>('project-appearance:reset-icon'),
    setEmoji: request<Project & { readonly emoji: string }, ProjectAppearance>(
      'project-appearance:set-emoji',
    ),
    onChanged: subscription<ProjectAppearance>('project-appearance:changed'),
  },
};

export type ProjectAppearanceBridge = MembersOf<typeof projectAppearanceBridge>;
