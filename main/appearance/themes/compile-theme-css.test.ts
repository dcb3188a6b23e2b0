/*
 * Checks the theme compiler by the text that it yields or the error that it throws, mostly with
 * one rule at a time. The compile helper fills in a request for the application target and
 * shortens the output; a test passes only the parts of the request that matter to it. Imports and
 * pictures come from callbacks in memory, so no theme folder is needed.
 */
import { expect, test } from 'vitest';
import { compileThemeCss } from './compile-theme-css.ts';

type Request = Parameters<typeof compileThemeCss>[0];

/**
 * Has to equal the compiler's own text for this theme id character for character, or the
 * replacement with S finds nothing.
 */
const SCOPE = '[data-mv-appearance-root][data-sub-theme-id="local.ada.paper"]';

/** The compiled text in one line, with S for the elements that show the theme. */
async function compile(css: string, request: Partial<Request> = {}): Promise<string> {
  // By default no colour modes are promised. Tests that depend on them pass LIGHT, BOTH or CSV,
  // and whatever they pass wins over these defaults.
  const compiled = await compileThemeCss({
    css,
    themeId: 'local.ada.paper',
    target: 'application',
    ...request,
  });
  return compiled.css.replaceAll(SCOPE, 'S').replace(/\s+/g, ' ');
}

const LIGHT: Partial<Request> = { supportedModes: ['light'] };
const BOTH: Partial<Request> = { supportedModes: ['light', 'dark'] };
const CSV: Partial<Request> = { supportedModes: ['light'], target: 'csv' };

// A dark class on the root and one on an ancestor come out alike. As :where() adds no specificity,
// a dark rule beats a light one by its place and not by its weight.
test.each([
  [':root, html', 'S, S'],
  [':root.dark, .dark   #write', 'S:where(.dark), S:where(.dark)'],
])('the rules of %s reach only elements that show the theme', async (selector, scoped) => {
  expect(await compile(`${selector} { --mv-text: red }`)).toBe(`${scoped} { --mv-text: red }`);
});

test.each([
  ['.dark > :root', 'root aliases must start the selector'],
  [':root .title', 'may only declare root-level public tokens'],
  [':root + .title', 'selector can escape its surface'],
  [':host', 'selector can escape its surface'],
  [':root .tbody body', 'more than one root alias'],
  [':root,', 'contains an empty selector'],
])('the selector %s is refused', async (selector, message) => {
  // The declaration is a valid one, so only the selector can be the cause.
  await expect(compile(`${selector} { --mv-text: red }`)).rejects.toThrow(message);
});

test.each([
  // loads from the web
  ['url(https://example.test/a.png)', 'cannot load external asset URL: https://example.test/a.png'],
  ['image-set("https://example.test/a.png" 1x)', 'cannot load external asset URL'],
  ['image-set(var(--mv-canvas) 1x)', 'cannot load external asset URL'],
  [String.raw`\75rl(https://example.test/a.png)`, 'Unexpected escape'],
  ['url(data:text/css;base64,YQ==)', 'must be bounded image or font assets'],
  // ends the rule that it stands in, for the page though not for every parser
  ['"\n} body { display: none } /*"', 'Unexpected end of a value'],
  [String.raw`\75rl(a"b)} body { display: none } "c)`, 'Unexpected escape'],
  ['red\\\n', 'Unexpected escape'],
  // wins over everything
  ['red !important', 'cannot use !important'],
])('the value %j is refused', async (value, message) => {
  // The value stands unquoted in front of the closing brace, so a quote, brace or backslash within
  // it acts on the rest of the sheet.
  await expect(compile(`:root { --mv-text: ${value}}`)).rejects.toThrow(message);
});

// The second one is public for the Markdown target, which does not make it so for the application.
test.each(['display: none', '--mv-md-h1-size: 9px', '--mv-menu-bg: red'])('%s is no token', async (text) => {
  await expect(compile(`:root { ${text} }`)).rejects.toThrow('may only declare public color tokens');
});

test('a theme gives each fixed colour for every mode that it promises', async () => {
  // Only --mv-canvas is a fixed colour here. The header refers to it and so follows any dark
  // override, which is why the message below names the canvas alone.
  const light = ':root { --mv-canvas: #ABC; --mv-header: var(--mv-canvas) }';
  const request = { css: light, themeId: 'local.ada.paper', target: 'application' } as const;
  const { firstPaint } = await compileThemeCss({ ...request, ...LIGHT });
  // Short notation is written out: #ABC becomes #aabbcc.
  expect(firstPaint).toEqual({ light: { background: '#aabbcc', colorScheme: 'light' } });

  // Promising dark takes two things: dark root tokens at all, and among them each fixed colour of
  // the light variant. The next case meets the first and fails the second.
  await expect(compile(light, BOTH)).rejects.toThrow('must declare explicit dark root tokens');
  await expect(compile(`${light} .dark :root { --mv-text: red }`, BOTH)).rejects.toThrow(
    'must override static color tokens in its dark variant: --mv-canvas.',
  );
  await expect(compile('.dark :root { --mv-text: red }', LIGHT)).rejects.toThrow('light-only');
  await expect(compile('@media (prefers-color-scheme: dark) {}')).rejects.toThrow('prefers-color-scheme');
});

// Only the active colour is declared in these rows; the compiler adds the inactive one as a mix
// made from it.
test.each<[string, string, Partial<Request>]>([
  ['in its inactive form too', '--mv-csv-selection-bg: red', CSV],
  ['with a fallback', '--mv-csv-selection-bg: var(--mv-csv-surface-color, #369)', CSV],
  ['made from another colour', '--mv-csv-selection-bg: rgb(from var(--mv-accent) r g b / 20%)', CSV],
])('text can be selected in a colour %s', async (_, declaration, request) => {
  const css = await compile(`:root { ${declaration} }`, request);
  expect(css).toContain(
    '--mv-host-csv-selection-inactive-bg: color-mix(in srgb, var(--mv-host-csv-selection-bg)',
  );
});

// A row without a third entry runs for the application target in light mode, through the default
// of the last parameter.
test.each<[string, string, Partial<Request>?]>([
  ['--mv-accent: Highlight', 'cannot depend on operating-system colors'],
  ['--mv-terminal-selection: var(--my-colour)', 'unknown color token: --my-colour'],
  ['--mv-terminal-selection-inactive: var(--mv-terminal-selection)', 'requires a value or fallback'],
  ['--mv-csv-selection-bg: 12px', 'must be a CSS color: 12px', CSV],
  ['--mv-csv-selection-bg: device-cmyk(0 0 0 0)', 'Unsupported selection color function: device-cmyk', CSV],
  [
    '--mv-text-selection-bg: var(--mv-text-selection-inactive-bg); --mv-text-selection-inactive-bg: var(--mv-text-selection-bg)',
    'cycle: --mv-text-selection-bg -> --mv-text-selection-inactive-bg -> --mv-text-selection-bg',
  ],
])('%s would leave selected text without a colour', async (declarations, message, request = LIGHT) => {
  await expect(compile(`:root { ${declarations} }`, request)).rejects.toThrow(message);
});

test('imports and pictures are taken in, seen from the file that names them', async () => {
  const files: Record<string, string> = {
    'more/a.css': '@import "b.css";',
    'more/b.css': ':root { --mv-canvas: url(paper.png) }',
  };
  const css = await compile('@media print { @import "more/a.css"; }', {
    // A bare name is looked up in more/, the folder of the file that imports it. The returned
    // sourcePath is what later arrives as the importer of the picture.
    loadImport: async (name) => {
      const sourcePath = name.includes('/') ? name : `more/${name}`;
      return { css: files[sourcePath]!, sourcePath };
    },
    // Puts both arguments into the address, so the output itself shows which file asked for what.
    resolveAssetUrl: async (name, from) => `data:image/png;base64,${from}+${name}`,
  });
  expect(css).toBe('@media print { S { --mv-canvas: url("data:image/png;base64,more/b.css+paper.png") } }');

  await expect(compile('@import "a.css";', { loadImport: async () => '@import "a.css";' })).rejects.toThrow(
    'import cycle detected at a.css',
  );
  // 1.css imports 2.css, that one imports 3.css, and so on. No name comes twice, so the cycle
  // check stays quiet and only the depth limit ends it.
  const endless = async (name: string) => `@import "${Number.parseInt(name, 10) + 1}.css";`;
  await expect(compile('@import "1.css";', { loadImport: endless })).rejects.toThrow('import depth');
  await expect(compile('@import "https://example.test/a.css";')).rejects.toThrow('package-local CSS file');
});

// Null stands for a refusal. In the CSV row the theme's own token is renamed inside var() too,
// while --mv-accent, which a CSV theme cannot set, keeps its name.
test.each<[string, string | null, Partial<Request>]>([
  ['--mv-text-size-interface: 18px', '--mv-theme-text-size-interface: 18px', { target: 'typography' }],
  ['--mv-text-size-interface: 19px', null, { target: 'typography' }],
  ['--mv-text-size-interface: 1rem', null, { target: 'typography' }],
  ['--mv-md-h1-size: 40px', '--mv-host-md-h1-size: 40px', { target: 'markdown' }],
  ['--mv-md-h1-size: 2em', null, { target: 'markdown' }],
  [
    '--mv-csv-surface-color: var(--mv-csv-surface-background, var(--mv-accent))',
    '--mv-host-csv-surface-color: var(--mv-host-csv-surface-background, var(--mv-accent))',
    { target: 'csv' },
  ],
])('%s sets what the page reads', async (declaration, expected, request) => {
  const compiled = compile(`:root { ${declaration} }`, request);
  if (expected === null) await expect(compiled).rejects.toThrow('pixel value');
  else expect(await compiled).toBe(`S { ${expected} }`);
});

// That is 200,000 characters of comments. No time is measured: a reader that slows down with their
// number would run into the test runner's timeout.
test('a style sheet full of comments is read in no time', async () => {
  expect(await compile(`:root { ${'/**/'.repeat(50_000)} --mv-text: red }`)).toBe('S { --mv-text: red }');
});
