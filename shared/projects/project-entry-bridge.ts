import type {
  CreateProjectRequest,
  CreateProjectResult,
  ProjectLocationGrant,
  RepositoryImportRequest,
} from './project-entry-records.ts';
import type { OpenWorkspaceResult } from './workspace-navigation-results.ts';

/** New projects for the window. A result of null means that the user cancelled the dialog. */
export interface ProjectEntryBridge {
  selectLocalProjectLocation(): Promise<ProjectLocationGrant | null>;
  getDefaultLocalProjectLocation(): Promise<ProjectLocationGrant>;
  createLocalProject(request: CreateProjectRequest): Promise<CreateProjectResult>;
  cloneRepository(request: RepositoryImportRequest): Promise<OpenWorkspaceResult | null>;
}
