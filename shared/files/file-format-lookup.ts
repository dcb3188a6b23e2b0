/** What the file-format registry says about the names of a format. */
export interface NamedFormat {
  /** Exact names, such as "makefile". */
  readonly filenames?: readonly string[];
  /** Globs over names or paths. */
  readonly filenamePatterns?: readonly string[];
  /** With their leading dot; ".tar.gz" counts as one. */
  readonly extensions?: readonly string[];
}

export interface FileFormatLookup<Format> {
  /** The format of a file name or path, letter case aside; null when no format claims it. */
  find(name: string): Format | null;
  /** The registered extension of the name, in lower case and with its leading dot; null when it has none. */
  findExtension(name: string): string | null;
}

/** Where two formats claim the same name or extension, the later one has it. */
export function createFileFormatLookup<Format extends NamedFormat>(
  formats: readonly Format[],
): FileFormatLookup<Format> {
  const byName = indexBy(formats, ({ filenames = [] }) => filenames);
  const byExtension = indexBy(formats, ({ extensions = [] }) => extensions);
  const patterns = formats.flatMap((format) =>
    (format.filenamePatterns ?? []).map((pattern) => ({ pattern: globPatternToRegExp(pattern), format })),
  );

  function findExtension(name: string): string | null {
    const baseName = baseNameOf(name);
    const lastDot = baseName.lastIndexOf('.');
    if (lastDot === -1) return null;
    const dotBefore = baseName.lastIndexOf('.', lastDot - 1); // ".tar.gz" goes before ".gz"
    const compound = baseName.slice(Math.max(dotBefore, 0));
    if (byExtension.has(compound)) return compound;
    const simple = baseName.slice(lastDot);
    return byExtension.has(simple) ? simple : null;
  }

  function find(name: string): Format | null {
    const baseName = baseNameOf(name);
    const exact = byName.get(baseName) ?? byExtension.get(findExtension(baseName) ?? '');
    if (exact) return exact;
    const path = name.replaceAll('\\', '/').toLowerCase();
    return patterns.find(({ pattern }) => pattern.test(path) || pattern.test(baseName))?.format ?? null;
  }

  return Object.freeze({ find, findExtension });
}

function indexBy<Format>(
  formats: readonly Format[],
  keysOf: (format: Format) => readonly string[],
): Map<string, Format> {
  return new Map(formats.flatMap((format) => keysOf(format).map((key) => [key.toLowerCase(), format])));
}

function baseNameOf(name: string): string {
  return name.slice(Math.max(name.lastIndexOf('/'), name.lastIndexOf('\\')) + 1).toLowerCase();
}

const GLOB_PARTS: Readonly<Record<string, string>> = {
  '**/': '(?:.*/)?',
  '**': '.*',
  '*': '[^/]*',
  '?': '[^/]',
};

function globPatternToRegExp(pattern: string): RegExp {
  const source = pattern
    .toLowerCase()
    .replace(/\*\*\/|\*\*|[*?]|[\\^$.+()[\]{}|]/g, (part) => GLOB_PARTS[part] ?? `\\${part}`);
  return new RegExp(`^${source}$`, 's');
}
