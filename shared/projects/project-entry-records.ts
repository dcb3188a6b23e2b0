import type { RepositoryProvider } from './project-repository-address.ts';
import type { OpenWorkspaceResult } from './workspace-navigation-results.ts';

/** In UTF-16 code units. */
export const PROJECT_NAME_MAX_LENGTH = 120;

/** A folder that the user or the main process chose for a new project; a page never names one itself. */
export interface ProjectLocationGrant {
  readonly grantId: string;
  readonly path: string;
}

export type ProjectSource =
  | { readonly kind: 'blank' }
  | { readonly kind: 'template'; readonly ref: ProjectTemplateRef };

interface ProjectTemplateRef {
  readonly sourceId: 'builtin';
  readonly id: string;
  readonly version: number;
}

export interface CreateProjectRequest {
  readonly name: string;
  /** A UUID, the same for every retry of one creation. */
  readonly operationId: string;
  readonly source: ProjectSource;
  readonly locationGrantId: string;
  /** Of the template's texts; the application's own without it. */
  readonly locale?: string;
}

export interface CreateProjectResult {
  readonly initialization: ProjectInitializationReceipt;
  /** The project exists in either case. */
  readonly opening:
    | { readonly status: 'opened'; readonly result: OpenWorkspaceResult }
    | { readonly status: 'failed'; readonly message: string };
}

export interface ProjectInitializationReceipt {
  readonly operationId: string;
  readonly outcome: 'committed';
  readonly path: string;
  readonly name: string;
  /** Folders, then files, relative to the project. */
  readonly createdPaths: readonly string[];
  readonly initialOpenPath: string | null;
  readonly template: (ProjectTemplateOrigin & { readonly digest: string }) | null;
}

/** The template from which a project was made. */
export interface ProjectTemplateOrigin extends ProjectTemplateRef {
  readonly resolvedLocale: string;
}

export interface RepositoryImportRequest {
  readonly repositoryUrl: string;
  readonly provider?: RepositoryProvider;
  /** Without it, the user is asked where the clone should go. */
  readonly locationGrantId?: string | null;
}
