import { WidgetType, type EditorView, type Rect } from '@codemirror/view';
import {
  getBlockEdgeCoords,
  getInlineWidgetEdgeX,
  getInlineWidgetTextCoords,
  getLineTextStart,
  getMappedWidgetPosition,
} from '../blocks/widget-geometry.ts';
import { getMarkdownLocalization } from '../contract/localization.ts';
import { toggleMarkdownTaskCheckboxAt } from '../editing/task-checkbox.ts';

export type MarkdownSourceSyntaxKind =
  | 'blockquote'
  | 'delimiter'
  | 'escape'
  | 'heading'
  | 'indentation'
  | 'inline-html'
  | 'link'
  | 'list'
  | 'task'
  | 'wiki-link';

/** At the beginning of a line; the caret never stands before them. */
export const LINE_SYNTAX: ReadonlySet<unknown> = new Set<MarkdownSourceSyntaxKind>([
  'blockquote',
  'heading',
  'indentation',
  'list',
  'task',
]);

/** Stands where syntax is hidden, with a sign where readers need one. */
export class HiddenMarkdownSyntaxWidget extends WidgetType {
  readonly #kind: MarkdownSourceSyntaxKind;
  readonly #sign: string;

  constructor(kind: MarkdownSourceSyntaxKind, sign: string) {
    super();
    this.#kind = kind;
    this.#sign = sign;
  }

  /**
   * Both fields shape the element, so both must be compared; a field left out here would leave an
   * outdated sign on screen.
   */
  override eq(other: HiddenMarkdownSyntaxWidget): boolean {
    return other.#kind === this.#kind && other.#sign === this.#sign;
  }

  override toDOM(): HTMLElement {
    const element = document.createElement('span');
    element.className = `cm-md-hidden-syntax cm-md-hidden-syntax-${this.#kind}`;
    element.ariaHidden = 'true';
    if (this.#sign !== '') {
      element.dataset['sign'] = this.#sign;
      // The length counts UTF-16 units and is no measured width: a sign `10.` gives 3.
      element.style.setProperty('--md-length', String(this.#sign.length));
    }
    return element;
  }

  /**
   * For line syntax the position is ignored: each offset within the marker gives the place where
   * the text of the line starts. Other kinds distinguish their edges by position. Null leaves the
   * measuring to CodeMirror.
   */
  override coordsAt(element: HTMLElement, position: number): Rect | null {
    const isBeforeText = LINE_SYNTAX.has(this.#kind);
    const x = isBeforeText ? getLineTextStart(element) : getInlineWidgetEdgeX(element, position);
    return x === null ? null : getInlineWidgetTextCoords(element, x);
  }

  /** A press on the sign of an item puts the caret into its text. */
  override ignoreEvent(): boolean {
    return false;
  }
}

export class InlineHtmlLineBreakWidget extends WidgetType {
  /**
   * There are no fields to compare, so one break can stand for another and its element is kept.
   */
  override eq(): boolean {
    return true;
  }

  /**
   * Tells CodeMirror that this inline widget adds a line, which it needs to estimate heights of
   * lines that aren't drawn.
   */
  override get lineBreaks(): number {
    return 1;
  }

  override toDOM(): HTMLElement {
    const element = document.createElement('br');
    element.className = 'cm-md-inline-html-break';
    element.ariaHidden = 'true';
    return element;
  }

  override ignoreEvent(): boolean {
    return false;
  }
}

/** The box of a task; its button stays the same element when it is ticked. */
export class TaskCheckboxWidget extends WidgetType {
  readonly #checked: boolean;

  constructor(checked: boolean) {
    super();
    this.#checked = checked;
  }

  override eq(other: TaskCheckboxWidget): boolean {
    return other.#checked === this.#checked;
  }

  override toDOM(view: EditorView): HTMLElement {
    const button = document.createElement('button');
    button.type = 'button';
    button.className = 'cm-md-task-checkbox-widget';
    button.setAttribute('role', 'checkbox');
    const box = button.appendChild(document.createElement('span'));
    box.ariaHidden = 'true';
    this.#show(button, view);
    // The press must not reach handlers further out, which could take it for the start of a
    // selection.
    button.addEventListener('pointerdown', (event) => event.stopPropagation());
    button.addEventListener('mousedown', (event) => {
      event.preventDefault(); // the caret stays where it is
      event.stopPropagation();
    });
    button.addEventListener('click', (event) => {
      event.preventDefault();
      event.stopPropagation();
      // The position is looked up at the time of the click, since edits before the task may have
      // moved it after the button was built. Null means there is no place to toggle.
      const position = getMappedWidgetPosition(view, button);
      if (position !== null) toggleMarkdownTaskCheckboxAt(view, position);
    });
    return button;
  }

  /**
   * Reusing the button keeps its focus and its listeners. Those listeners read nothing from the
   * widget that made them, so they remain right for its successors.
   */
  override updateDOM(element: HTMLElement, view: EditorView): boolean {
    if (!(element instanceof HTMLButtonElement)) return false;
    this.#show(element, view);
    return true;
  }

  #show(button: HTMLButtonElement, view: EditorView): void {
    const { t } = getMarkdownLocalization(view);
    button.ariaChecked = String(this.#checked);
    button.ariaLabel = t(
      this.#checked ? 'editor.markdown.taskIncomplete' : 'editor.markdown.taskComplete', // what a click does
    );
    button.firstElementChild!.className = this.#checked
      ? 'cm-md-task-checkbox is-checked'
      : 'cm-md-task-checkbox';
  }

  override coordsAt(element: HTMLElement): Rect | null {
    const x = getLineTextStart(element);
    return x === null ? null : getInlineWidgetTextCoords(element, x);
  }
}

export class HorizontalRuleWidget extends WidgetType {
  readonly #height: number;

  constructor(height: number) {
    super();
    this.#height = height;
  }

  override eq(other: HorizontalRuleWidget): boolean {
    return other.#height === this.#height;
  }

  /**
   * Lets CodeMirror reserve room for a rule outside the drawn part of the document.
   */
  override get estimatedHeight(): number {
    return this.#height;
  }

  override toDOM(): HTMLElement {
    const element = document.createElement('div');
    element.className = 'cm-md-block cm-md-hr-widget';
    return element;
  }

  /**
   * A rule has no text inside, so position 0 asks for one edge of the block and any greater
   * position for the other.
   */
  override coordsAt(element: HTMLElement, position: number): Rect | null {
    return getBlockEdgeCoords(element, position > 0);
  }

  override ignoreEvent(): boolean {
    return false;
  }
}
