/** An editor's text as it was at one moment. */
export interface EditorSourceSnapshot {
  readonly content: string;
  /** The editor's own name for this state of the text. */
  readonly revision: string;
}

export interface EditorSourceRevision {
  readonly revision: string;
  /** Only what the user has done makes a document unsaved; an editor that starts does not. */
  readonly origin: 'local-edit' | 'model-initialization';
}

/** The text of a document in the form that its editor works on. */
export interface EditorSourceSnapshotPort {
  /** Holds the text when this editor has left. */
  readonly retainedSource?: EditorSourceSnapshotPort | undefined;
  /** Copies the whole text. */
  readSnapshot(): EditorSourceSnapshot;
  /**
   * Shows what storage holds. Where the editor has a history, undo brings back what the user saw before, but for what a
   * program has only added at the end: that stays, unless it `isWanted`, since a person has asked for it.
   */
  replaceContent(content: string, isWanted?: boolean): EditorSourceSnapshot;
  /**
   * Puts the changes of two people together where lines alone don't tell what belongs to what; null when it can't. With
   * `isMineWanted`, a person has chosen mine wherever both have changed the same.
   */
  mergeContent?:
    | ((base: string, mine: string, theirs: string, isMineWanted?: boolean) => string | null)
    | undefined;
  /** Completes what is being put in; fails when the user has to do that first. */
  prepareDetach?: (() => void | Promise<void>) | undefined;
  setInputEnabled?: ((enabled: boolean) => void) | undefined;
}
