/*
 * Builds a fixture in memory and puts its script and styles inline, so that a page can show it
 * without a server.
 */
import { build, type Rolldown } from 'vite';

/** A page with one of the fixtures, by its path, whole in itself. */
export async function buildPage(fixture: string): Promise<string> {
  const built = (await build({
    configFile: false,
    logLevel: 'error',
    build: {
      write: false,
      rolldownOptions: {
        input: fixture,
        output: { codeSplitting: false },
      },
    },
  })) as Rolldown.RolldownOutput;
  const parts = built.output.map((file) => {
    if (file.type === 'chunk') {
      // A `</script` inside a string of the code would end the element early; with the backslash
      // the string keeps its value.
      return `<script type="module">${file.code.replaceAll('</script', String.raw`<\/script`)}</script>`;
    }
    return file.fileName.endsWith('.css') ? `<style>${String(file.source)}</style>` : '';
  });
  return `<!doctype html><body>${parts.join('')}`;
}
