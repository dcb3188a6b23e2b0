import { findCommonLines, joinTexts, mergeTexts, type MergeOptions } from '#shared/files/merge-texts.ts';
import type { EditorSourceSnapshot, EditorSourceSnapshotPort } from '../models/editor-source.ts';

/**
 * Who holds the text of an open document. That is the editor that came last; others that show it wait, without input,
 * until it leaves. When none is left it is the last editor's model, or else the text itself.
 */
export class DocumentTextHolders {
  #editors: EditorSourceSnapshotPort[] = [];
  #model: EditorSourceSnapshotPort | null = null;
  #text: EditorSourceSnapshot | null = null;
  #inputEnabled = true;

  get #holder(): EditorSourceSnapshotPort | null {
    return this.#editors.at(-1) ?? this.#model;
  }

  get hasEditor(): boolean {
    return this.#holder !== null;
  }

  /** Null when nobody holds a text, which then is the stored one. */
  read(): EditorSourceSnapshot | null {
    return this.#holder?.readSnapshot() ?? this.#text;
  }

  /** For the next editor. */
  keep(text: EditorSourceSnapshot): void {
    this.#text = text;
  }

  /** What the editor holds, together with what others have written. Null when only a person can tell what is meant. */
  merge(base: string, theirs: string, options: MergeOptions): string | null {
    const holder = this.#holder;
    const mine = this.read()!.content;
    if (holder?.mergeContent) return holder.mergeContent(base, mine, theirs);
    return mergeTexts(base, mine, theirs, options);
  }

  /** The same where a person has asked for it: nothing of `mine` is missing. */
  bringBack(base: string, mine: string): string {
    const holder = this.#holder;
    const shown = this.read()!.content;
    if (holder?.mergeContent) return holder.mergeContent(base, mine, shown, true) ?? mine;
    // A program may have emptied the file to write the same text again, which must not be there twice.
    const common = findCommonLines(shown, mine);
    const known = new Set(base.split('\n'));
    const isWrittenAnew = common.split('\n').some((line) => line.trim() !== '' && !known.has(line));
    return joinTexts(isWrittenAnew ? common : base, shown, mine);
  }

  /** Null when there is no editor to show it in. */
  replace(content: string, isWanted = false): EditorSourceSnapshot | null {
    this.#text = null;
    return this.#holder?.replaceContent(content, isWanted) ?? null;
  }

  /** `stored` is what the editor has to show, or null when that is the text of the earlier holder. */
  attach(editor: EditorSourceSnapshotPort, stored: string | null): void {
    const content = stored ?? this.read()?.content;
    this.#editors.at(-1)?.setInputEnabled?.(false);
    this.#editors.push(editor);
    this.#model = null;
    this.#text = null;
    this.#show(editor, content);
  }

  /** `stored` is null when the editor's own text has to stay. */
  detach(editor: EditorSourceSnapshotPort, stored: string | null): void {
    const place = this.#editors.lastIndexOf(editor);
    if (place < 0) return;
    const wasHolder = place === this.#editors.length - 1;
    const text = wasHolder && stored === null ? editor.readSnapshot() : null;
    this.#editors.splice(place, 1);
    if (!wasHolder) return;
    const next = this.#editors.at(-1);
    if (next) {
      this.#show(next, stored ?? text?.content);
    } else {
      this.#model = editor.retainedSource ?? null;
      this.#text = this.#model ? null : text;
      this.#model?.setInputEnabled?.(this.#inputEnabled);
    }
  }

  /** A model is about to end, and nothing can be read from it any more. `keep`: its text is not stored yet. */
  release(model: EditorSourceSnapshotPort, keep: boolean): void {
    const isOfModel = (source: EditorSourceSnapshotPort | null) =>
      source === model || source?.retainedSource === model;
    const text = keep && isOfModel(this.#holder) ? this.read() : null;
    if (this.#model === model) this.#model = null;
    this.#editors = this.#editors.filter((editor) => !isOfModel(editor));
    const next = this.#editors.at(-1);
    if (text && next) this.#show(next, text.content);
    else if (text) this.#text = text;
  }

  releaseAll(keep: boolean): void {
    this.setInputEnabled(false);
    this.#text = keep ? this.read() : null;
    this.#editors = [];
    this.#model = null;
  }

  async prepareDetach(): Promise<void> {
    await this.#holder?.prepareDetach?.();
  }

  setInputEnabled(enabled: boolean): void {
    this.#inputEnabled = enabled;
    this.#holder?.setInputEnabled?.(enabled);
  }

  #show(editor: EditorSourceSnapshotPort, content: string | undefined): void {
    if (content !== undefined && editor.readSnapshot().content !== content) editor.replaceContent(content);
    editor.setInputEnabled?.(this.#inputEnabled);
  }
}
