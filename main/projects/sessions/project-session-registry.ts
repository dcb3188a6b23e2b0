import { randomUUID } from 'node:crypto';
import { codedError } from '#shared/coded-error.ts';
import {
  parseProjectSessionContext,
  type ProjectSession,
  type ProjectSessionContext,
  type ProjectSessionSnapshot,
} from '#shared/projects/project-session-contract.ts';
import type { FolderEntry } from '../../windows/window-workspace-state.ts';

/** One open instance of a folder in a window. */
export interface ProjectRecord extends ProjectSessionContext {
  readonly ownerId: number;
  readonly folder: FolderEntry;
  state: 'open' | 'closing' | 'closed';
  failures: readonly string[];
}

interface WindowEntry {
  readonly streamId: string;
  revision: number;
  /** By root path, in the order opened. */
  readonly projects: Map<string, ProjectRecord>;
  closing: boolean;
}

const MAX_CLOSED_RECORDS = 256;

/**
 * Which window holds which project folder. No folder belongs to two windows, and no project either, unless its folder was
 * moved while one of them had it open; a window keeps its projects while it shows other folders, until they are closed.
 */
export class ProjectSessionRegistry {
  readonly #windows = new Map<number, WindowEntry>();
  /** The last ones, so that a request for a project that has just closed can be told from a wrong one. */
  readonly #closed = new Map<string, ProjectRecord>();

  window(ownerId: number): WindowEntry {
    if (!Number.isSafeInteger(ownerId) || ownerId <= 0) {
      throw codedError('PROJECT_UNAUTHORIZED', 'Invalid project owner.');
    }
    const known = this.#windows.get(ownerId);
    if (known) return known;
    const entry: WindowEntry = { streamId: randomUUID(), revision: 0, projects: new Map(), closing: false };
    this.#windows.set(ownerId, entry);
    return entry;
  }

  ownerIds(): readonly number[] {
    return [...this.#windows.keys()];
  }

  /** All records of a window, without creating its entry. */
  records(ownerId: number): readonly ProjectRecord[] {
    return [...(this.#windows.get(ownerId)?.projects.values() ?? [])];
  }

  assertWindowOpen(ownerId: number): void {
    if (this.window(ownerId).closing) throw codedError('PROJECT_CLOSED', 'The window is closing.');
  }

  /** All records of a project, whichever window has them. */
  findProject(projectId: string): readonly ProjectRecord[] {
    const records = this.ownerIds().flatMap((ownerId) => this.records(ownerId));
    return records.filter((record) => record.projectId === projectId);
  }

  /** `left` are projects whose folders have gone from their places: the folder may be one of them. */
  open(ownerId: number, folder: FolderEntry, left: readonly ProjectRecord[] = []): ProjectRecord {
    this.assertWindowOpen(ownerId);
    const { projects } = this.window(ownerId);
    const projectId = projectIdOf(folder);
    const known = projects.get(folder.path);
    if (known) {
      if (known.state !== 'open') {
        const message = 'This project is still closing. Retry closing it before reopening.';
        throw codedError('PROJECT_CLOSING', message);
      }
      if (known.projectId !== projectId) throw identityChanged();
      return known;
    }
    for (const { projects: others } of this.#windows.values()) {
      for (const other of others.values()) {
        const isSame = other.projectId === projectId && !left.includes(other);
        if (isSame || other.rootPath === folder.path) {
          throw codedError('PROJECT_UNAUTHORIZED', 'This project is already owned by another context.');
        }
      }
    }
    const context = parseProjectSessionContext({
      projectId,
      generation: randomUUID(),
      rootPath: folder.path,
    });
    const record: ProjectRecord = { ...context, ownerId, folder, state: 'open', failures: [] };
    projects.set(record.rootPath, record);
    return record;
  }

  require(
    ownerId: number,
    value: unknown,
    { allowClosing = false, allowClosed = false }: { allowClosing?: boolean; allowClosed?: boolean } = {},
  ): ProjectRecord {
    const context = parseProjectSessionContext(value);
    const open = this.#windows.get(ownerId)?.projects.get(context.rootPath);
    const record =
      open?.generation === context.generation || !allowClosed
        ? open
        : this.#closed.get(closedKey(ownerId, context.generation));
    if (
      !record ||
      record.generation !== context.generation ||
      record.projectId !== context.projectId ||
      record.rootPath !== context.rootPath
    ) {
      throw codedError('PROJECT_STALE', 'This project instance is no longer open.');
    }
    const admitted = record.state === 'open' || allowClosing || (allowClosed && record.state === 'closed');
    if (!admitted) throw codedError('PROJECT_CLOSING', 'This project is closing.');
    return record;
  }

  finish(record: ProjectRecord): void {
    record.state = 'closed';
    const { projects } = this.window(record.ownerId);
    if (projects.get(record.rootPath) === record) projects.delete(record.rootPath);
    this.#closed.set(closedKey(record.ownerId, record.generation), record);
    const [oldest] = this.#closed.keys();
    if (this.#closed.size > MAX_CLOSED_RECORDS && oldest !== undefined) this.#closed.delete(oldest);
  }

  snapshot(ownerId: number): ProjectSessionSnapshot {
    const { streamId, revision, projects } = this.window(ownerId);
    return Object.freeze({
      streamId,
      revision,
      projects: [...projects.values()].map(
        ({ projectId, generation, rootPath, state, failures }): ProjectSession => ({
          projectId,
          generation,
          rootPath,
          state: state === 'open' ? 'open' : 'closing',
          failures: [...failures],
        }),
      ),
    });
  }

  release(ownerId: number): void {
    this.#windows.delete(ownerId);
    for (const [key, record] of this.#closed) if (record.ownerId === ownerId) this.#closed.delete(key);
  }
}

export function projectIdOf({ workspace }: FolderEntry): string {
  return workspace.workspaceInstanceId || workspace.id;
}

export function identityChanged(): Error {
  return codedError('PROJECT_STALE', 'The local project identity changed.');
}

function closedKey(ownerId: number, generation: string): string {
  return `${ownerId} ${generation}`;
}
