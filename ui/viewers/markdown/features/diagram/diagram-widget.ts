import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { commitEditorLayout } from '../../../layout/editor-layout.ts';
import { BlockWidget, type BlockKind } from '../../blocks/block-widget.ts';
import { connectCodeField } from '../../blocks/code/code-field.ts';
import { leaveBlock } from '../../blocks/block-edges.ts';
import { getMarkdownLocalization } from '../../contract/localization.ts';
import type { MarkdownBlockAtomPlan } from '../../contract/plans.ts';
import { openMarkdownHref } from '../../links/open-links.ts';
import { getMermaidThemeSnapshot, subscribeMermaidThemeChanges } from './diagram-theme.ts';
import { createDiagramZoom } from './diagram-zoom.ts';
import './diagram.css';
import { diagrams } from './diagrams.ts';

interface Diagram {
  readonly code: string;
  /** Drawing it takes long: the reader decides. */
  readonly isDeferred: boolean;
}

/** Who types gets a new drawing when they pause. */
const TYPING_PAUSE_MS = 250;
/** Most drawings are there before anybody wonders. */
const LOADING_TEXT_MS = 150;

/** A drawing, and above it the text that it is made of while somebody edits that. */
const diagramBlock: BlockKind<Diagram> = {
  className: 'cm-md-diagram-widget',
  mount(block, first) {
    const { view, element, signal, getPosition } = block;
    const { t, direction } = getMarkdownLocalization(view);
    const panel = append(element, 'div', 'cm-md-diagram-panel');
    panel.dir = direction;
    const toolbar = append(panel, 'div', 'cm-md-diagram-toolbar');
    const source = append(panel, 'textarea', 'cm-md-diagram-source');
    source.dir = 'ltr';
    source.value = first.code;
    source.ariaLabel = t('editor.markdown.mermaid.editDiagram');
    const preview = append(panel, 'div', 'cm-md-diagram-preview');
    preview.dataset['mvScrollbar'] = 'horizontal';
    const failure = append(panel, 'div', 'cm-md-diagram-error');
    failure.hidden = true;

    const zoom = createDiagramZoom(preview, t);
    const edit = document.createElement('button');
    edit.type = 'button';
    toolbar.append(zoom.controls, edit);
    const field = connectCodeField(source, block);

    let current = first;
    let isWanted = !first.isDeferred;
    let isDrawn = false;
    let theme = '';
    let drawing = new AbortController();
    signal.addEventListener('abort', () => drawing.abort());
    const openHref = (href: string) => void openMarkdownHref(href, view);

    function showEditing(isEditing: boolean): void {
      panel.classList.toggle('is-editing', isEditing);
      edit.hidden = view.state.readOnly;
      edit.textContent = t(isEditing ? 'editor.markdown.mermaid.done' : 'editor.markdown.mermaid.edit');
      edit.ariaLabel = t(
        isEditing ? 'editor.markdown.mermaid.finishEditing' : 'editor.markdown.mermaid.editDiagram',
      );
    }

    function showDrawing(svg: SVGSVGElement): void {
      isDrawn = true;
      failure.hidden = true;
      zoom.show(svg, openHref);
    }

    function showFailure(error: unknown): void {
      const detail = error instanceof Error ? error.message : String(error);
      failure.hidden = false;
      failure.textContent = detail
        ? t('editor.markdown.mermaid.renderFailedDetail', { detail: bidiIsolate(detail) })
        : t('editor.markdown.mermaid.renderFailed');
      if (isDrawn) return; // the last drawing stays
      zoom.clear();
      const text = append(preview, 'pre', 'cm-md-diagram-text');
      text.dir = 'ltr';
      text.textContent = current.code || t('editor.markdown.mermaid.empty');
    }

    /** One that has been drawn before is there at once. */
    function draw(pause: number): void {
      drawing.abort();
      if (!isWanted) {
        showOffer();
        return;
      }
      const snapshot = getMermaidThemeSnapshot(view.dom);
      theme = snapshot.key;
      const known = peek(current.code, snapshot);
      if (known) {
        showDrawing(known);
        return;
      }
      drawing = new AbortController();
      const own = drawing.signal;
      const put = (change: () => void) => {
        if (!own.aborted) commitEditorLayout(view.dom, change);
      };
      if (!isDrawn) {
        zoom.clear();
        const waiting = append(preview, 'div', 'cm-md-diagram-waiting');
        setTimeout(() => {
          if (!own.aborted) waiting.textContent = t('editor.markdown.mermaid.rendering');
        }, LOADING_TEXT_MS);
      }
      setTimeout(() => {
        if (own.aborted) return;
        diagrams.render({ source: current.code, theme: snapshot, signal: own }).then(
          (svg) => put(() => showDrawing(svg)),
          (error: unknown) => put(() => showFailure(error)),
        );
      }, pause);
    }

    function showOffer(): void {
      zoom.clear();
      const offer = append(preview, 'div', 'cm-md-diagram-waiting');
      offer.textContent = t('editor.markdown.mermaid.largePreviewPaused');
      const button = append(offer, 'button', '');
      button.type = 'button';
      button.textContent = t('editor.markdown.mermaid.renderDiagram');
      button.addEventListener('click', (event) => {
        event.stopPropagation();
        isWanted = true;
        draw(0);
      });
    }

    // Else the focus leaves first, and what was pressed moves away.
    for (const each of [toolbar, preview]) {
      each.addEventListener('mousedown', (event) => event.preventDefault());
    }
    edit.addEventListener('click', () => {
      if (panel.classList.contains('is-editing')) leaveBlock(view, getPosition(), 'after');
      else source.focus();
    });
    preview.addEventListener('click', () => {
      if (!view.state.readOnly) source.focus();
    });
    element.addEventListener('focusin', ({ target }) => {
      if (target !== source) return;
      showEditing(true);
      if (isWanted) return;
      isWanted = true;
      draw(0);
    });
    element.addEventListener('focusout', ({ relatedTarget }) => {
      if (!element.contains(relatedTarget as Node | null)) showEditing(false);
    });
    const unsubscribe = subscribeMermaidThemeChanges(view.dom, () => {
      if (getMermaidThemeSnapshot(view.dom).key !== theme) draw(0);
    });
    signal.addEventListener('abort', unsubscribe);

    function show(next: Diagram): void {
      const isSame = next.code === current.code;
      current = next;
      field.show(next.code);
      source.rows = next.code.split('\n').length;
      if (!isSame) draw(TYPING_PAUSE_MS);
    }

    showEditing(false);
    show(first);
    // Of an element that is not on the page yet, nobody knows the colours.
    queueMicrotask(() => {
      if (!signal.aborted) draw(0);
    });
    return show;
  },
};

export function createDiagramWidget({
  embed: { code },
  execution,
  layout,
}: MarkdownBlockAtomPlan<'mermaid'>): BlockWidget<Diagram> {
  const isDeferred = execution.mode === 'deferred';
  return new BlockWidget(diagramBlock, { code, isDeferred }, `${isDeferred}${code}`, layout.estimatedHeight);
}

/** Null, too, for what can't be drawn: drawing it tells why. */
function peek(source: string, theme: ReturnType<typeof getMermaidThemeSnapshot>): SVGSVGElement | null {
  try {
    return diagrams.peek(source, theme);
  } catch {
    return null;
  }
}

function append<Name extends keyof HTMLElementTagNameMap>(
  parent: HTMLElement,
  name: Name,
  className: string,
): HTMLElementTagNameMap[Name] {
  const element = document.createElement(name);
  element.className = className;
  return parent.appendChild(element);
}
