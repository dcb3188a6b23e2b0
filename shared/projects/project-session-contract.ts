import { codedError } from '../coded-error.ts';

/** Names one open instance of one project in one window; a folder that is closed and opened again gets a new generation. */
export interface ProjectSessionContext {
  readonly projectId: string;
  readonly generation: string;
  /** The canonical path of the project's root folder. */
  readonly rootPath: string;
}

export interface ProjectSession extends ProjectSessionContext {
  readonly state: 'open' | 'closing';
  /** What had not let go of the project when it was last asked to close. */
  readonly failures: readonly string[];
}

/**
 * The projects of one window. A reader keeps the newest: it takes a snapshot of another stream, or of the same
 * stream with a higher revision, and ignores every other one.
 */
export interface ProjectSessionSnapshot {
  readonly streamId: string;
  readonly revision: number;
  readonly projects: readonly ProjectSession[];
}

const MAX_FIELD_LENGTH = 4096;

export function parseProjectSessionContext(value: unknown): ProjectSessionContext {
  if (typeof value !== 'object' || value === null) {
    throw codedError('PROJECT_CONTEXT_REQUIRED', 'The project context is required.');
  }
  return Object.freeze({
    projectId: contextField(Reflect.get(value, 'projectId')),
    generation: contextField(Reflect.get(value, 'generation')),
    rootPath: contextField(Reflect.get(value, 'rootPath')),
  });
}

export function assertProjectSessionSnapshot(value: unknown): ProjectSessionSnapshot {
  const snapshot = value as ProjectSessionSnapshot | null | undefined;
  if (
    typeof snapshot?.streamId !== 'string' ||
    !Number.isSafeInteger(snapshot.revision) ||
    snapshot.revision < 0 ||
    !Array.isArray(snapshot.projects)
  ) {
    throw new TypeError('Invalid project session snapshot.');
  }
  for (const project of snapshot.projects as readonly ProjectSession[]) {
    parseProjectSessionContext(project);
    const { state, failures } = project;
    const failuresAreTexts = Array.isArray(failures) && failures.every((name) => typeof name === 'string');
    if ((state !== 'open' && state !== 'closing') || !failuresAreTexts) {
      throw new TypeError('Invalid project session state.');
    }
  }
  return snapshot;
}

function contextField(value: unknown): string {
  const valid =
    typeof value === 'string' &&
    value.trim() !== '' &&
    value.length <= MAX_FIELD_LENGTH &&
    !value.includes('\0');
  if (!valid) throw codedError('PROJECT_CONTEXT_INVALID', 'The project context is invalid.');
  return value;
}
