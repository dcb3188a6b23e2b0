import type { MermaidConfig } from 'mermaid';
import '#ui/kit/styles/fonts.css';
import { MAX_DIAGRAM_SVG_BYTES, type DiagramRequest } from '#shared/previews/diagram-records.ts';

/*
 * The hidden page that draws diagrams. It sees nothing but their text, and whatever a diagram makes of it, it can reach
 * nothing.
 */

/** No diagram changes these about itself. */
const FIXED: MermaidConfig = {
  startOnLoad: false,
  securityLevel: 'strict',
  suppressErrorRendering: true,
  htmlLabels: false,
  maxTextSize: 128 * 1024,
  maxEdges: 1000,
  secure: [
    'secure',
    'securityLevel',
    'startOnLoad',
    'maxTextSize',
    'maxEdges',
    'htmlLabels',
    'suppressErrorRendering',
  ],
};

let loading: Promise<typeof import('mermaid')> | null = null;
let initialized = '';
let diagrams = 0;

async function draw({ source, config }: DiagramRequest) {
  const start = performance.now();
  loading ??= import('mermaid');
  const { default: mermaid } = await loading;
  const loaded = performance.now();
  const text = JSON.stringify(config);
  if (text !== initialized) {
    mermaid.initialize({ ...config, ...FIXED });
    initialized = text;
  }
  // A text is as wide as its font, which loads only when something is written in it.
  const { fontFamily } = config as MermaidConfig;
  if (fontFamily) await document.fonts.load(`16px ${fontFamily}`, source);
  await document.fonts.ready;
  const ready = performance.now();
  diagrams += 1;
  const { svg } = await mermaid.render(`mermaid-${diagrams}`, source);
  if (new TextEncoder().encode(svg).length > MAX_DIAGRAM_SVG_BYTES) {
    throw new Error('Mermaid SVG exceeds the render limit.');
  }
  const timings = { engineMs: loaded - start, fontMs: ready - loaded, renderMs: performance.now() - ready };
  return { ok: true, svg, timings } as const;
}

mermaidHost!.onRender((request) => {
  void draw(request)
    .catch((error: unknown) => ({
      ok: false as const,
      error: error instanceof Error ? error.message : 'Unable to render diagram.',
    }))
    .then((result) => mermaidHost!.complete({ id: request.id, ...result }));
});
