/** A drawing in an element, out of reach of the page's styles as the page is out of reach of its own. */
export interface DiagramPicture {
  /** In pixels; null when the drawing does not say how large it is. */
  readonly width: number | null;
  /** In parts of its own size. */
  scale(scale: number): void;
}

/** Wider ones would cost too much to draw. */
const MAX_EDGE = 4096;

const STYLES = `
  svg { display: block; width: 100% !important; max-width: none !important; height: auto !important; }
  /* Mermaid puts these words where their middle belongs. */
  .mindmap-node > .label[transform^='translate(0,'] text { text-anchor: middle; }
  [data-md-href] { cursor: pointer; }
  [data-md-href]:focus-visible { outline: 2px solid; }
`;

/** Takes the place of all that is in the element. Links do nothing but call `openHref`. */
export function mountDiagram(
  host: HTMLElement,
  svg: SVGSVGElement,
  openHref: (href: string) => void,
): DiagramPicture {
  const element = document.createElement('div');
  element.style.marginInline = 'auto'; // the page's own styles would win over those within
  const root = element.attachShadow({ mode: 'open' });
  const style = document.createElement('style');
  style.textContent = STYLES;
  root.append(style, svg.cloneNode(true));
  const open = (event: Event) => {
    const link = event.target instanceof Element ? event.target.closest('[data-md-href]') : null;
    if (!link) return;
    event.preventDefault();
    event.stopPropagation();
    openHref(link.getAttribute('data-md-href')!);
  };
  root.addEventListener('click', open);
  root.addEventListener('keydown', (event) => {
    if ((event as KeyboardEvent).key === 'Enter') open(event);
  });
  host.replaceChildren(element);
  const width = readWidth(svg);
  return {
    width,
    scale(scale) {
      if (width === null) return;
      element.style.width = `${Math.round(width * scale * 100) / 100}px`;
    },
  };
}

function readWidth(svg: SVGSVGElement): number | null {
  const [, , width = 0, height = 0] = (svg.getAttribute('viewBox') ?? '')
    .trim()
    .split(/[\s,]+/)
    .map(Number);
  if (!(width > 0 && height > 0 && Number.isFinite(width + height))) return null;
  return width * Math.min(1, MAX_EDGE / width, MAX_EDGE / height);
}
