import type { EditorView } from '@codemirror/view';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { measureOperation } from '../../../../core/performance/renderer-performance.ts';
import { commitEditorLayout } from '../../../surface/editor-layout.ts';
import { createElement } from '../../blocks/create-element.ts';
import { getMarkdownLocalization } from '../../contract/localization.ts';
import { openMarkdownHref } from '../../links/open-links.ts';
import { getMermaidThemeSnapshot, subscribeMermaidThemeChanges } from './diagram-theme.ts';
import { createDiagramZoom } from './diagram-zoom.ts';
import { diagrams } from './diagrams.ts';

export interface Diagram {
  readonly code: string;
  /** Drawing it takes long: the reader decides. */
  readonly isDeferred: boolean;
}

/** Draws a text, and follows it while somebody writes it. */
export interface DiagramPreview {
  /** The drawing, and below it what is wrong with the text. */
  readonly elements: readonly HTMLElement[];
  readonly zoomControls: HTMLElement;
  show(code: string): void;
  /** Draws a large diagram in spite of the time that it takes. */
  start(): void;
}

/** Half a word is mostly no diagram. */
const TYPING_PAUSE_MS = 250;
/** Most drawings are there before anybody wonders. */
const LOADING_TEXT_MS = 150;

export function createDiagramPreview(view: EditorView, first: Diagram, signal: AbortSignal): DiagramPreview {
  const { t } = getMarkdownLocalization(view);
  const preview = createElement('div', 'cm-md-diagram-preview');
  preview.dataset['mvScrollbar'] = 'horizontal';
  const failure = createElement('div', 'cm-md-diagram-error');
  failure.hidden = true;
  const zoom = createDiagramZoom(preview, t);
  let isWanted = !first.isDeferred;
  let { code } = first;
  /** The text and the theme of the drawing that is seen. */
  let shown: string | null = null;
  let timer: ReturnType<typeof setTimeout> | null = null;
  let isDrawing = false;

  const readTheme = () => getMermaidThemeSnapshot(view.dom);
  const nameOf = (theme: ReturnType<typeof readTheme>) => `${theme.key}\n${code}`;

  function showDrawing(svg: SVGSVGElement, name: string): void {
    shown = name;
    failure.hidden = true;
    measureOperation('mermaid_mount', () =>
      zoom.show(code, svg, (href) => void openMarkdownHref(href, view)),
    );
  }

  function showFailure(error: unknown): void {
    const detail = error instanceof Error ? error.message : String(error);
    failure.hidden = code.trim() === ''; // the text says it then
    failure.textContent = detail
      ? t('editor.markdown.mermaid.renderFailedDetail', { detail: bidiIsolate(detail) })
      : t('editor.markdown.mermaid.renderFailed');
    if (shown !== null) return; // the last drawing stays
    const text = createElement('pre', 'cm-md-diagram-text');
    text.dir = 'ltr';
    text.textContent = code || t('editor.markdown.mermaid.empty');
    showInstead(text);
  }

  function showInstead(element: HTMLElement): void {
    zoom.clear();
    preview.append(element);
  }

  function showWaiting(): void {
    const waiting = createElement('div', 'cm-md-diagram-waiting');
    showInstead(waiting);
    setTimeout(() => void (waiting.textContent = t('editor.markdown.mermaid.rendering')), LOADING_TEXT_MS);
  }

  function showOffer(): void {
    const offer = createElement('div', 'cm-md-diagram-waiting');
    offer.textContent = t('editor.markdown.mermaid.largePreviewPaused');
    const button = offer.appendChild(document.createElement('button'));
    button.type = 'button';
    button.textContent = t('editor.markdown.mermaid.renderDiagram');
    button.addEventListener('click', (event) => {
      event.stopPropagation();
      start();
    });
    showInstead(offer);
  }

  /** What has been drawn before is there at once. */
  function update(pause: number): void {
    if (signal.aborted || !isWanted) return;
    const theme = readTheme();
    if (shown === nameOf(theme)) {
      failure.hidden = true; // whoever wrote something wrong has taken it back
      return;
    }
    const known = peek(code, theme);
    if (known) showDrawing(known, nameOf(theme));
    else if (!isDrawing) timer ??= setTimeout(() => void draw(), pause);
  }

  /** While it draws, the text may go on: then the next drawing follows this one. */
  async function draw(): Promise<void> {
    timer = null;
    const theme = readTheme();
    const drawn = { code, name: nameOf(theme) };
    isDrawing = true;
    const change = await diagrams.render({ source: code, theme, signal }).then(
      (svg) => () => showDrawing(svg, drawn.name),
      (error: unknown) => () => {
        if (code === drawn.code) showFailure(error);
      },
    );
    isDrawing = false;
    if (signal.aborted) return;
    const isOvertaken = shown === nameOf(readTheme());
    if (!isOvertaken) commitEditorLayout(view.dom, change);
    if (code !== drawn.code || nameOf(readTheme()) !== drawn.name) update(TYPING_PAUSE_MS);
  }

  function start(): void {
    if (isWanted) return;
    isWanted = true;
    showWaiting();
    update(0);
  }

  const unsubscribe = subscribeMermaidThemeChanges(view.dom, () => update(0));
  signal.addEventListener('abort', unsubscribe);
  if (first.isDeferred) showOffer();
  else showWaiting();
  // A drawing that comes back into view is there at once, or the text would move. Before the page holds the editor, nobody
  // knows its colours.
  if (view.dom.isConnected) update(0);
  else queueMicrotask(() => update(0));

  return Object.freeze({
    elements: [preview, failure],
    zoomControls: zoom.controls,
    show(next: string) {
      if (next === code) return;
      code = next;
      update(TYPING_PAUSE_MS);
    },
    start,
  });
}

/** Null, too, for what can't be drawn: drawing it tells why. */
function peek(source: string, theme: ReturnType<typeof getMermaidThemeSnapshot>): SVGSVGElement | null {
  try {
    return diagrams.peek(source, theme);
  } catch {
    return null;
  }
}
