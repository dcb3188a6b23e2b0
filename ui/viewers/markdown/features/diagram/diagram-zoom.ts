import type { MarkdownLocalization } from '../../contract/localization.ts';
import { mountDiagram, type DiagramPicture } from './diagram-picture.ts';

/** Shows drawings in an element that scrolls, each as large as the reader wants them. */
export interface DiagramZoom {
  /** Minus, the size, plus, and one to see all of it. */
  readonly controls: HTMLElement;
  show(code: string, svg: SVGSVGElement, openHref: (href: string) => void): void;
  clear(): void;
}

/** A wide drawing rather scrolls than that it is too small to read. */
const LEAST_AT_FIRST = 0.7;
const LEAST = 0.1;
const MOST = 2;
const STEP = 0.1;

/** What readers have chosen, by the text of the diagram: it comes back into view as it was. */
const chosen = new Map<string, number>();
const MAX_CHOSEN = 500;

export function createDiagramZoom(preview: HTMLElement, t: MarkdownLocalization['t']): DiagramZoom {
  let picture: DiagramPicture | null = null;
  let scale: number | null = null;
  let source = '';

  const controls = document.createElement('div');
  controls.className = 'cm-md-diagram-zoom';
  const addButton = (text: string, label: string, next: () => number) => {
    const button = controls.appendChild(document.createElement('button'));
    button.type = 'button';
    button.textContent = text;
    button.title = button.ariaLabel = label;
    button.addEventListener('click', () => {
      zoom(next());
      if (chosen.size >= MAX_CHOSEN) chosen.clear();
      chosen.set(source, scale!);
    });
    return button;
  };
  const out = addButton('−', t('editor.markdown.mermaid.zoomOut'), () => (scale ?? 1) - STEP);
  const level = controls.appendChild(document.createElement('span'));
  level.setAttribute('role', 'status');
  const into = addButton('+', t('editor.markdown.mermaid.zoomIn'), () => (scale ?? 1) + STEP);
  addButton(t('editor.markdown.mermaid.fit'), t('editor.markdown.mermaid.fitWidth'), fit);
  update();

  function fit(): number {
    const { paddingLeft, paddingRight } = getComputedStyle(preview);
    const room = preview.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight);
    return picture?.width && room > 0 ? Math.min(1, room / picture.width) : 1;
  }

  /** What was in the middle stays there. */
  function zoom(next: number): void {
    const { scrollLeft, clientWidth, scrollWidth } = preview;
    const centre = scrollWidth > 0 ? (scrollLeft + clientWidth / 2) / scrollWidth : 0.5;
    scale = Math.min(MOST, Math.max(LEAST, Math.floor(next * 100 + 0.001) / 100));
    picture?.scale(scale);
    preview.scrollLeft = centre * preview.scrollWidth - preview.clientWidth / 2;
    update();
  }

  function update(): void {
    controls.hidden = !picture?.width;
    const percent = Math.round((scale ?? 1) * 100);
    level.textContent = `${percent}%`;
    level.ariaLabel = t('editor.markdown.mermaid.zoomLevel', { percent });
    out.disabled = scale !== null && scale <= LEAST;
    into.disabled = scale !== null && scale >= MOST;
  }

  return Object.freeze({
    controls,
    show(code: string, svg: SVGSVGElement, openHref: (href: string) => void) {
      source = code;
      picture = mountDiagram(preview, svg, openHref);
      if (picture.width === null) scale = null;
      else zoom(scale ?? chosen.get(code) ?? Math.max(LEAST_AT_FIRST, fit()));
      update();
    },
    clear() {
      picture = null;
      preview.replaceChildren();
      update();
    },
  });
}
