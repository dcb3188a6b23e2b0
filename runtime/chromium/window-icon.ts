import { readFileSync } from 'node:fs';

/** Has a document show this picture in the title bar of its window: the browser takes it from there, like the title. */
export function iconScript(file: string): string {
  const picture = readFileSync(file, 'base64');
  return `(
    document.querySelector('link[rel=icon]') ??
    document.head.appendChild(Object.assign(document.createElement('link'), { rel: 'icon' }))
  ).href = 'data:image/png;base64,${picture}'`;
}
