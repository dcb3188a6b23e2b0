import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { chromium, type Page } from 'playwright';
import { preview } from 'vite';
import { findBrowser } from '#runtime/chromium/find-browser.ts';

/** The test screens of `renderer/harnesses/`, in a browser of their own. */
export interface HarnessBrowser {
  /** A page with this screen; `options` are the rest of its address. */
  readonly show: (name: string, options?: Readonly<Record<string, string>>) => Promise<Page>;
  /** What a screen that measures has found; `{ error }` when it failed. */
  readonly measure: (
    name: string,
    subject: string,
    options?: Readonly<Record<string, string>>,
  ) => Promise<Readonly<Record<string, unknown>>>;
  readonly close: () => Promise<void>;
}

const MEASURING_MS = 120_000;

/** Builds the page with them first, since the application's own page has none. */
export async function openHarnesses(): Promise<HarnessBrowser> {
  const outDir = mkdtempSync(path.join(tmpdir(), 'marrovek-harnesses-'));
  const build = [
    'build',
    '--mode',
    'harnesses',
    '--logLevel',
    'warn',
    '--minify',
    'false',
    '--sourcemap',
    'false',
    '--outDir',
    outDir,
  ];
  const env = { ...process.env, NODE_ENV: 'production' };
  execFileSync(process.execPath, ['node_modules/vite/bin/vite.js', ...build], { env, stdio: 'inherit' });
  const server = await preview({ logLevel: 'warn', build: { outDir }, preview: { host: '127.0.0.1' } });
  const [address] = server.resolvedUrls!.local;
  const browser = await chromium.launch({ executablePath: findBrowser() });

  async function show(name: string, options = {}): Promise<Page> {
    const page = await browser.newPage({ viewport: { width: 1280, height: 840 } });
    await page.goto(`${address}?${new URLSearchParams({ harness: name, ...options })}`);
    return page;
  }

  async function measure(name: string, subject: string, options = {}) {
    const page = await show(name, options);
    const property = `__MARROVEK_${subject}_SMOKE_RESULT__`;
    const found = await page.waitForFunction((key) => Reflect.get(globalThis, key), property, {
      timeout: MEASURING_MS,
    });
    const result = (await found.jsonValue()) as Readonly<Record<string, unknown>>;
    await page.close();
    return result;
  }

  return Object.freeze({
    show,
    measure,
    async close() {
      await browser.close();
      await server.close();
      rmSync(outDir, { recursive: true, force: true });
    },
  });
}
