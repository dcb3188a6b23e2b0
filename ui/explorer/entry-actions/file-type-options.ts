import { bidiIsolate } from '#localization/bidi-isolate.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import { resolveFileFormat, UNKNOWN_FORMAT } from '../../core/file-formats.ts';

interface FileTypeOption {
  readonly label: string;
  /** With its dot; empty for a name without extension. */
  readonly extension: string;
}

const FILE_TYPES = [
  { id: 'none', extension: '' },
  { id: 'markdown', extension: '.md' },
  { id: 'text', extension: '.txt' },
  { id: 'csv', extension: '.csv' },
  { id: 'html', extension: '.html' },
  { id: 'json', extension: '.json' },
  { id: 'app', extension: '.marrovekapp' },
  { id: 'contextMap', extension: '.contextmap' },
  { id: 'zodiradoz', extension: '.zodiradoz' },
] as const;

/** The types to choose from, and the current type if it is another one. */
export function buildFileTypeOptions(
  currentExtension: string,
  offersFlows: boolean,
  t: MessageFormatter,
): readonly FileTypeOption[] {
  const options: readonly FileTypeOption[] = FILE_TYPES.filter(
    ({ id }) => offersFlows || id !== 'zodiradoz',
  ).map(({ id, extension }) => ({ label: t(`workspace.node.fileType.${id}`), extension }));
  if (options.some(({ extension }) => extension === currentExtension)) return options;
  const current = {
    label: t('workspace.node.fileType.current', { extension: bidiIsolate(currentExtension) }),
    extension: currentExtension,
  };
  return options.toSpliced(1, 0, current);
}

interface FileNameParts {
  readonly name: string;
  readonly extension: string;
}

/** Adds the chosen extension, unless the user has typed a name with an extension, such as "page.html". */
export function joinFileName(typed: FileNameParts, before: FileNameParts): string {
  if (typed.name === before.name) return typed.name + typed.extension; // also one that begins or ends with a space
  const name = typed.name.trim();
  const isWhole = typed.extension === before.extension && isOfKnownType(name) && !isOfKnownType(before.name);
  return isWhole ? name : name + typed.extension;
}

function isOfKnownType(name: string): boolean {
  return splitFileName(name).extension !== '' && resolveFileFormat({ name }) !== UNKNOWN_FORMAT;
}

/** Splits at the last dot. A name like ".gitignore" has no extension. */
export function splitFileName(fileName: string): FileNameParts {
  const dot = fileName.lastIndexOf('.');
  const hasExtension = dot > 0 && dot < fileName.length - 1;
  return hasExtension
    ? { name: fileName.slice(0, dot), extension: fileName.slice(dot) }
    : { name: fileName, extension: '' };
}
