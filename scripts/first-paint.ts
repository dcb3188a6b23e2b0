import path from 'node:path';
import { build } from 'esbuild';
import { runnerImport, type Plugin } from 'vite';
import { builtinSubThemes } from './builtin-sub-themes.ts';

const FOLDER = 'renderer/first-paint';

/**
 * Makes the files that the page loads before it is drawn: classic scripts, since modules wait for the whole document.
 * Two of them only hold data, so that the third finds the colours without the page's code.
 */
export function firstPaint(): Plugin {
  return {
    name: 'first-paint',
    async generateBundle() {
      const { module } = await runnerImport<Record<string, unknown>>(`./${FOLDER}/first-paint-data.ts`, {
        plugins: [builtinSubThemes()],
      });
      const manifest = JSON.stringify(module['interfaceStyleManifest']);
      const bootstrap = JSON.stringify(module['subThemeBootstrap']);
      const files: Record<string, string> = {
        'interface-style-bootstrap.js': `__MARROVEK_INTERFACE_STYLE_MANIFEST__ = ${manifest};`,
        'sub-theme-bootstrap.js': `__MARROVEK_SUB_THEME_BOOTSTRAP__ = ${bootstrap};`,
      };
      const { outputFiles } = await build({
        entryPoints: {
          'initial-theme': `${FOLDER}/initial-theme.ts`,
          'initial-shell': `${FOLDER}/initial-shell.css`,
        },
        outdir: '.',
        write: false,
        bundle: true,
        minify: true,
        format: 'iife',
        target: 'chrome140',
      });
      for (const file of outputFiles) files[path.basename(file.path)] = file.text;
      for (const [fileName, source] of Object.entries(files))
        this.emitFile({ type: 'asset', fileName, source });
    },
  };
}
