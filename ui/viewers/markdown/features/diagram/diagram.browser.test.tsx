/*
 * Draws real Mermaid diagrams in a browser and checks what the sanitizer, the theme snapshot and
 * the editor make of them. Before a test, the shared diagram service gets a transport that hands
 * sources straight to Mermaid in the page; afterwards it is taken away again, so that no test
 * inherits it. Drawing is asynchronous, so the tests poll for a picture, and leave the polling out
 * where the point is that it is there at once.
 */
import { EditorView } from '@codemirror/view';
import mermaid from 'mermaid';
import { beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from '../../../../fixtures/render.tsx';
import '../../../../kit/styles/index.css';
import { MarkdownEditor } from '../../editor/markdown-editor.tsx';
import { mountDiagram } from './diagram-picture.ts';
import { getMermaidThemeSnapshot } from './diagram-theme.ts';
import { diagrams } from './diagrams.ts';
import { sanitizeMermaidSvg } from './sanitize-svg.ts';

const CONFIG = { startOnLoad: false, securityLevel: 'strict', htmlLabels: false } as const;
let count = 0;

/**
 * Mermaid gives the SVG this id and scopes its styles by it, so two drawings in one page must not
 * share one. The first is drawn-1, the next drawn-2.
 */
const draw = async (source: string) => (await mermaid.render(`drawn-${(count += 1)}`, source)).svg;

// CONFIG is spread after the theme, so its values win over whatever the theme says about the same
// keys. Errors are left to the rejected promise, without a drawing of Mermaid's own for them.
beforeAll(() =>
  mermaid.initialize({ ...getMermaidThemeSnapshot().config, ...CONFIG, suppressErrorRendering: true }),
);
beforeEach(() => {
  diagrams.configure({ start: ({ source }) => ({ result: draw(source), cancel: async () => {} }) });
  onTestFinished(() => diagrams.configure(null));
});

/** How every shape and every word is drawn. */
function describeLook(root: ShadowRoot): readonly string[] {
  // Elements come in document order, so two lists can be compared entry by entry; the element name
  // leads each entry and shows a shape that is missing or replaced.
  const shapes = root.querySelectorAll('rect, path, line, circle, ellipse, polygon, text, tspan');
  return Array.from(shapes, (shape) => {
    const style = getComputedStyle(shape);
    const look = [
      style.fill,
      style.stroke,
      style.strokeWidth,
      style.strokeDasharray,
      style.opacity,
      style.fontSize,
    ];
    return [shape.localName, ...look, style.textAnchor, style.markerEnd].join(' ');
  });
}

test.each([
  'flowchart TD\nA-->|yes|B\nsubgraph s\nB-.->C\nend\nclassDef hot fill:#f96\nclass C hot\nstyle A stroke:red',
  'sequenceDiagram\nactor A\nA->>+B: Hi\nNote over A,B: Note\nloop each\nB--xA: x\nend',
  'classDiagram\nAnimal <|-- Duck\nAnimal : +int age',
  'stateDiagram-v2\n[*] --> Still\nStill --> [*]',
  'erDiagram\nA ||--o{ B : has\nA {\nstring name\n}',
  'gantt\ndateFormat YYYY-MM-DD\nsection A\nOne :done, a, 2024-01-01, 10d\nTwo :crit, after a, 5d',
  'pie title Pets\n"Dogs" : 3\n"Cats" : 1',
  'gitGraph\ncommit\nbranch b\ncommit\ncheckout main\nmerge b',
  'timeline\n2002 : One\n2004 : Two',
  'mindmap\n  root\n    One\n    Two',
])('nothing of its look is lost: %s', async (source) => {
  const svg = await draw(source);
  const [raw, safe] = [document.createElement('div'), document.createElement('div')];
  document.body.append(raw, safe);
  onTestFinished(() => [raw, safe].forEach((element) => element.remove()));
  // In a shadow root the styles of the untouched drawing reach nothing else in the page, and it is
  // read under the same conditions as the sanitized one.
  raw.attachShadow({ mode: 'open' }).innerHTML = svg;
  mountDiagram(safe, sanitizeMermaidSvg(svg), () => {});
  const look = describeLook(safe.firstElementChild!.shadowRoot!);
  // Two empty lists would be equal too, so this makes sure that there was something to compare.
  expect(look.length).toBeGreaterThan(3);
  expect(look).toEqual(describeLook(raw.shadowRoot!));
});

test('what is typed in its source is in the document at once, and is drawn soon', async () => {
  const fence = (code: string) => `Above\n\n\`\`\`mermaid\n${code}\n\`\`\`\n\nBelow`;
  render(<MarkdownEditor content={fence('graph LR\nA')} readOnly={false} livePreview />);
  const view = EditorView.findFromDOM(document.querySelector('.cm-editor')!)!;
  const words = () => document.querySelector('.cm-md-diagram-preview > div')?.shadowRoot?.textContent ?? '';
  const failure = () => document.querySelector<HTMLElement>('.cm-md-diagram-error')!;
  await expect.poll(words).toContain('A');

  // The click opens the source of the diagram, and Control+End then goes to the end of that
  // source, not of the document: the arrow lands behind A and before the closing fence.
  await userEvent.click(document.querySelector('.cm-md-diagram-preview')!);
  await userEvent.keyboard('{Control>}{End}{/Control}-->Bee');
  expect(view.state.doc.toString()).toBe(fence('graph LR\nA-->Bee'));
  await expect.poll(words).toContain('Bee');

  // An arrow without a target does not parse, so the error shows while the previous picture stays.
  await userEvent.keyboard('-->');
  await expect.poll(() => failure().hidden).toBe(false);
  expect(words()).toContain('Bee'); // the last one that could be drawn
  // Three deletions take away the arrow and lead back to A-->Bee. That text has been drawn before,
  // so the error is expected to be gone without polling.
  await userEvent.keyboard('{Backspace>3/}');
  expect(failure().hidden).toBe(true);
  await userEvent.keyboard('-->');
  // A change above the diagram moves its position while its source is being edited; the keys that
  // follow must still arrive in the same place.
  view.dispatch({ changes: { from: 0, insert: 'More\n' } });
  await userEvent.keyboard('Cee');
  await expect.poll(words).toContain('Cee');
  expect(failure().hidden).toBe(true);
  // Escape leaves the source, so the exclamation mark goes into the empty line after the fence.
  await userEvent.keyboard('{Escape}!');
  expect(view.state.doc.toString()).toBe(
    `More\n${fence('graph LR\nA-->Bee-->Cee')}`.replace('\n\nBelow', '\n!\nBelow'),
  );
});

test('arrows lead through it and on from line to line, in a text shorter than its pane', async () => {
  const content = '```mermaid\ngraph LR\nA\n```\nB\n\nC\n\nD\n\nE';
  render(
    <div style={{ display: 'flex', height: 800 }}>
      <MarkdownEditor content={content} readOnly={false} livePreview />
    </div>,
  );
  const view = EditorView.findFromDOM(document.querySelector('.cm-editor')!)!;
  await expect.poll(() => document.querySelector('.cm-md-diagram-preview > div')).not.toBeNull();
  await userEvent.click(document.querySelector('.cm-md-diagram-preview')!);
  await userEvent.keyboard('{Control>}{End}{/Control}');
  const lines: number[] = [];
  for (let step = 0; step < 4; step += 1) {
    await userEvent.keyboard('{ArrowDown}');
    lines.push(view.state.doc.lineAt(view.state.selection.main.head).number);
  }
  expect(lines).toEqual([5, 6, 7, 8]);
});

test('without something that draws it is code like any other', () => {
  // This undoes the transport set before the test, and has to happen before the editor is
  // rendered.
  diagrams.configure(null);
  render(<MarkdownEditor content={'```mermaid\ngraph LR\n```'} readOnly={false} livePreview />);
  expect(document.querySelector('.cm-md-code-widget')).not.toBeNull();
});

test('colours of every notation reach a diagram as plain ones', () => {
  const root = document.body.appendChild(document.createElement('div'));
  onTestFinished(() => root.remove());
  root.style.cssText =
    '--mv-md-code-background: oklch(20% 0 0); --mv-surface-panel-raised: color-mix(in oklab, red, red); --mv-text: rgb(255 255 255 / 50%)';
  const { config } = getMermaidThemeSnapshot(root);
  expect(config.darkMode).toBe(true);
  // Half-transparent white is mixed with the background: (255 + 22) / 2 rounds up to 139, which is
  // 8b.
  expect(config.themeVariables).toMatchObject({
    background: '#161616',
    mainBkg: '#ff0000',
    textColor: '#8b8b8b',
  });
});

test('a drawing that comes back into view is there at once, so that no line moves', async () => {
  const content = `Top\n\n\`\`\`mermaid\ngraph TD\nA-->B-->C\n\`\`\`\n${'\nline\n'.repeat(300)}`;
  render(
    <div style={{ display: 'flex', width: 800, height: 500 }}>
      <MarkdownEditor content={content} readOnly={false} livePreview />
    </div>,
  );
  const view = EditorView.findFromDOM(document.querySelector('.cm-editor')!)!;
  const { scrollDOM } = view;
  const drawing = () =>
    document.querySelector('.cm-md-diagram-preview > div')?.shadowRoot?.querySelector('svg');
  await expect.poll(drawing).toBeTruthy();
  scrollDOM.scrollTop = scrollDOM.scrollHeight;
  // The editor keeps only what is near the viewport in the document, so the widget has to be gone
  // before scrolling back proves anything.
  await expect.poll(() => document.querySelector('.cm-md-diagram-widget')).toBeNull();
  scrollDOM.scrollTop = 0;
  // Asking for a measurement leaves one pending, and reading coordinates on the next line carries
  // it out synchronously.
  view.requestMeasure();
  view.coordsAtPos(0); // draws what is in view now
  // No polling here: a picture that came later would change the height of the widget and move the
  // lines below it.
  expect(drawing()).toBeTruthy();
});
