/*
 * A command as people type it. No shell reads it: quotation marks and backslashes keep the space in an argument, and
 * everything else stands for itself.
 */

const INVALID = 'Enter a valid start command.';
const UNFINISHED = 'The start command has an unfinished quote or escape.';

/** One argument, from its pieces: quoted, escaped, or plain. */
const ARGUMENT = /(?:'[^']*'|"(?:[^"\\]|\\.)*"|\\.|[^\s'"\\])+/gsu;
const PIECE = /'([^']*)'|"((?:[^"\\]|\\.)*)"|\\(.)|([^'"\\]+)/gsu;

export function parseCommandLine(text: string): readonly string[] {
  const line = text.trim();
  if (line === '' || /[\0\r\n]/.test(line)) throw new Error(INVALID);
  if (line.replaceAll(ARGUMENT, '').trim() !== '') throw new Error(UNFINISHED);
  const command = (line.match(ARGUMENT) ?? []).map((argument) =>
    argument.replaceAll(PIECE, (_, single?: string, double?: string, escaped?: string, plain?: string) => {
      return single ?? double?.replaceAll(/\\(.)/gsu, '$1') ?? escaped ?? plain ?? '';
    }),
  );
  if (command.includes('')) throw new Error(INVALID);
  return command;
}

export function formatCommand(command: readonly string[]): string {
  return command
    .map((part) =>
      /^[\w./:@${}=+-]+$/.test(part) ? part : `"${part.replaceAll(/["\\]/g, String.raw`\$&`)}"`,
    )
    .join(' ');
}

/** What follows the port in the address of a server. */
export function getStartPath(template: string): string {
  const url = URL.parse(template.replace('${port}', '4317'));
  return url ? url.pathname + url.search + url.hash : '/';
}
