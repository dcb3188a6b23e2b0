import type { Failure } from '../coded-error.ts';

/** An entry of a workspace folder, as the main process tells it to the page. */
export interface WorkspaceNode {
  /** Its workspace path. */
  readonly id: string;
  readonly name: string;
  readonly path: string;
  /** "folder", or what the file's name says about its content. */
  readonly type: string;
  readonly mimeType: string | null;
  /** For display, such as "1.3 KB". */
  readonly size: string | null;
  /** Whole seconds since 1970. */
  readonly modified: string | null;
  /** The first lines of a small text file. */
  readonly preview: string | null;
  /** The beginning of a small text file; never the base of an edit. */
  readonly content: string | null;
  readonly children: null;
  /** The last of a listing that leaves out the rest of a very large folder. */
  readonly moreFollow?: boolean;
}

/** What a folder holds, by name only. */
export interface FolderOutline {
  readonly entries: readonly Pick<WorkspaceNode, 'name' | 'type'>[];
  /** These are the first of more. */
  readonly moreFollow: boolean;
  /** Why it can't be read. */
  readonly failure?: Failure;
}

export interface WorkspaceTextFile {
  readonly path: string;
  readonly name: string;
  readonly type: string;
  /** Null when the file holds no text that can be edited. */
  readonly content: string | null;
  /** Such a file can be read all the same, from its address. */
  readonly readOnly?: { readonly reason: ReadOnlyReason; readonly encoding: TextEncoding };
  readonly mimeType: string | null;
  readonly size: string;
  /** Names the exact bytes that were read. That of a file that is too long to be edited fits no save. */
  readonly version: string;
}

/** It is no UTF-8, so that replacement marks may stand for letters; or it is too long to be edited. */
export type ReadOnlyReason = 'encoding' | 'size';
export type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be';
