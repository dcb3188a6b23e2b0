import { inquiry, request } from '../bridge-member.ts';
import type {
  CreateProjectRequest,
  CreateProjectResult,
  ProjectLocationGrant,
  RepositoryImportRequest,
} from './project-entry-records.ts';
import type { CompositionResult, OpenWorkspaceResult } from './workspace-navigation-results.ts';

/** New projects for the window. A result of null means that the user cancelled the dialog. */
export const projectEntryBridge = {
  selectLocalProjectLocation: inquiry<ProjectLocationGrant | null>(
    'workspace:select-project-location-current',
  ),
  getDefaultLocalProjectLocation: inquiry<ProjectLocationGrant>('workspace:default-project-location-current'),
  createLocalProject: request<CreateProjectRequest, CreateProjectResult>('workspace:create-project-current'),
  cloneRepository: request<RepositoryImportRequest, OpenWorkspaceResult | null>(
    'workspace:clone-repository-current',
  ),
  selectFolderToAttach: inquiry<CompositionResult | null>('workspace:select-folder-attach'),
};
