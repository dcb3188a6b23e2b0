import type { ChangeSet, EditorState, Transaction } from '@codemirror/state';
import type { TextViewDocumentModel } from '../../../documents/models/text-view-document-model.ts';
import {
  compileHtmlEdit,
  readHtmlTarget,
  type HtmlEditOperation,
  type HtmlTargetView,
} from '../source/compile-edit.ts';
import {
  HTML_VISUAL_MAX_CHARS,
  parseHtmlSource,
  type HtmlSourceIndex,
  type HtmlTarget,
} from '../source/source-index.ts';
import { isPlainText } from '../source/seen-text.ts';
import type { HtmlPreviewPatch } from './bridge-messages.ts';

/** What others have made of the text of an element, as its reader sees it. */
export interface HtmlTextChange {
  readonly before: string;
  readonly after: string;
}
/** Null when the element can't be told from others any more. */
type FindTextChange = (id: string) => HtmlTextChange | null;

/** One parse of a page, and what was edited on it since. */
export class HtmlVisualSession {
  readonly id = crypto.randomUUID();
  readonly model: TextViewDocumentModel;
  readonly index: HtmlSourceIndex;
  readonly #unsubscribe: () => void;
  readonly #onForeignChange: (findTextChange: FindTextChange) => void;
  /** Leads from the places of the index to those of the text as it is now. */
  #changes: ChangeSet | null = null;
  #isApplying = false;
  /** Others have written since. */
  #isOutdated = false;
  #isActive = true;

  /** `onForeignChange` hears when the page no longer shows the text: others have written, or a step was taken back. */
  constructor(
    model: TextViewDocumentModel,
    path: string,
    onForeignChange: (findTextChange: FindTextChange) => void,
  ) {
    this.model = model;
    this.index = parseHtmlSource(model.editorState.doc.toString(), path);
    this.#onForeignChange = onForeignChange;
    this.#unsubscribe = model.subscribeTransactions((transaction) => this.#follow(transaction));
  }

  get valid(): boolean {
    return this.#isActive && !this.model.retired && this.index.editable;
  }

  #follow({ changes, docChanged, startState, state }: Transaction): void {
    if (!docChanged) return;
    const earlier = this.#changes;
    const all = earlier?.compose(changes) ?? changes;
    this.#changes = all;
    if (this.#isApplying) return;
    this.#isOutdated = true;
    this.#onForeignChange((id) => {
      const target = this.index.targets.get(id);
      const after = target && readHtmlTarget(target, all, state);
      if (!after || !isStillThere(after, state)) return null;
      return { before: readHtmlTarget(target, earlier, startState).text, after: after.text };
    });
  }

  /** Null for an element that can't be told from others any more, since others have written to the page. */
  read(id: string): HtmlTargetView | null {
    const { editorState } = this.model;
    const view = readHtmlTarget(this.#find(id), this.#changes, editorState);
    return this.#isOutdated && !isStillThere(view, editorState) ? null : view;
  }

  /** Throws what `apply` would. */
  validate(id: string, operation: HtmlEditOperation): void {
    if (!this.model.editable) throw new Error('stale');
    compileHtmlEdit(this.#find(id), this.#changes, this.model.editorState, operation);
  }

  /** The innermost element at this place of the text. */
  findAt(place: number): string | null {
    const parsed = this.#changes?.invertedDesc.mapPos(place) ?? place;
    return [...this.index.targets.values()].findLast(({ start }) => start <= parsed)?.id ?? null;
  }

  /** Edits the source, and tells what changes on the page. Edits of one gesture are one step for undo. */
  apply(id: string, operation: HtmlEditOperation, gesture: string): readonly HtmlPreviewPatch[] {
    const { model } = this;
    if (!this.read(id)) throw new Error('stale');
    const edit = compileHtmlEdit(this.#find(id), this.#changes, model.editorState, operation);
    if (!edit) return [];
    const growth = edit.insert.length - edit.expectedText.length;
    if (model.editorState.doc.length + growth > HTML_VISUAL_MAX_CHARS) throw new Error('unsupported');
    this.#isApplying = true;
    try {
      if (!model.applyLocalEdits(model.revision, [edit], gesture)) throw new Error('stale');
    } finally {
      this.#isApplying = false;
    }
    if (operation.kind === 'text') return [this.showText(id)];
    return [this.showAttribute(id, operation.kind === 'style' ? 'style' : operation.name)];
  }

  /** Brings the text of the element on the page up to date. */
  showText(id: string): HtmlPreviewPatch {
    const { text, keepsSpace } = readHtmlTarget(this.#find(id), this.#changes, this.model.editorState);
    return { id, kind: 'text', value: text, lineBreaks: !keepsSpace };
  }

  showAttribute(id: string, name: 'src' | 'alt' | 'style'): HtmlPreviewPatch {
    const { attrs } = readHtmlTarget(this.#find(id), this.#changes, this.model.editorState);
    return { id, kind: 'attribute', name, value: attrs.get(name) ?? null };
  }

  dispose(): void {
    this.#isActive = false;
    this.#unsubscribe();
  }

  #find(id: string): HtmlTarget {
    const target = this.valid ? this.index.targets.get(id) : undefined;
    if (!target) throw new Error('stale');
    return target;
  }
}

function isStillThere({ tag, textEnd, opening, rawText }: HtmlTargetView, { doc }: EditorState): boolean {
  const closing = textEnd === null ? null : doc.sliceString(textEnd, textEnd + 2 + tag.length);
  return (
    new RegExp(`^<${tag}(?:[\\s/][^<]*)?>$`, 'i').test(opening) &&
    (closing === null || closing.toLowerCase() === `</${tag}`) &&
    isPlainText(rawText)
  );
}
