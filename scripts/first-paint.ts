import path from 'node:path';
import { build } from 'esbuild';
import { runnerImport, type Plugin } from 'vite';
import { builtinSubThemes } from './builtin-sub-themes.ts';

const FOLDER = 'renderer/appearance/first-paint';

/**
 * Makes the files that the page loads before it is drawn: classic scripts, since modules wait for the whole document.
 * Two of them only hold data, so that the third finds the colours without the page's code.
 */
export function firstPaint(): Plugin {
  return {
    name: 'first-paint',
    async generateBundle() {
      for (const [fileName, source] of await makeFiles()) this.emitFile({ type: 'asset', fileName, source });
    },
    async configureServer({ middlewares }) {
      const files = await makeFiles();
      middlewares.use(({ url = '' }, response, next) => {
        const source = files.get(url.slice(1));
        if (source === undefined) return next();
        response.setHeader('content-type', url.endsWith('.css') ? 'text/css' : 'text/javascript');
        response.end(source);
      });
    },
  };
}

async function makeFiles(): Promise<ReadonlyMap<string, string>> {
  const { module } = await runnerImport<Record<string, unknown>>(`./${FOLDER}/first-paint-data.ts`, {
    plugins: [builtinSubThemes()],
  });
  const manifest = JSON.stringify(module['interfaceStyleManifest']);
  const bootstrap = JSON.stringify(module['subThemeBootstrap']);
  const { outputFiles } = await build({
    entryPoints: {
      'initial-theme': `${FOLDER}/initial-theme.ts`,
      'first-questions': 'renderer/first-questions.ts',
      'initial-shell': `${FOLDER}/initial-shell.css`,
    },
    outdir: '.',
    write: false,
    bundle: true,
    minify: true,
    format: 'iife',
    target: 'chrome140',
  });
  return new Map([
    ['interface-style-bootstrap.js', `__MARROVEK_INTERFACE_STYLE_MANIFEST__ = ${manifest};`],
    ['sub-theme-bootstrap.js', `__MARROVEK_SUB_THEME_BOOTSTRAP__ = ${bootstrap};`],
    ...outputFiles.map((file) => [path.basename(file.path), file.text] as const),
  ]);
}
