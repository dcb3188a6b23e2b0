import type { ProjectAppearance, ProjectIconChoice } from './project-appearance.ts';
import type { Unsubscribe } from '../unsubscribe.ts';

/** The pictures and emoji of projects. The page chooses the key under which a project is known. */
export interface ProjectAppearanceBridge {
  readonly projectAppearance: {
    list(request: { readonly projectIdentities: readonly string[] }): Promise<readonly ProjectAppearance[]>;
    /** Asks the user for a picture. */
    chooseIcon(request: { readonly projectIdentity: string }): Promise<ProjectIconChoice>;
    resetIcon(request: { readonly projectIdentity: string }): Promise<ProjectAppearance>;
    setEmoji(request: {
      readonly projectIdentity: string;
      readonly emoji: string;
    }): Promise<ProjectAppearance>;
    onChanged(listener: (appearance: ProjectAppearance) => void): Unsubscribe;
  };
}
