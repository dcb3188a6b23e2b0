/*
 * Turns what a user types into the name and first content of a new entry, and turns failures into
 * messages. A name is trimmed, checked and completed with the ending of its kind; the content is
 * made separately from the kind and the host's texts. Refusals are thrown as errors with a code,
 * which stay free of language until a formatter describes them. The same error type also reports a
 * deletion that succeeded only in part.
 */
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import type { FileFailure } from '#shared/coded-error.ts';
import { createUnconfiguredAppPreviewManifestContent } from '#shared/previews/app-preview-manifest.ts';
import {
  CONTEXT_MAP_FILE_EXTENSION,
  createDefaultContextMapDocumentContent,
} from '../../viewers/context-map/document/context-map-document.ts';
import {
  createDefaultZodirAdozDocument,
  serializeZodirAdozDocument,
  type ZodirAdozDocumentDefaults,
} from '../../viewers/flow/flow-document.ts';

/** What a user can create. Kinds whose files need a format of their own come with that format. */
export type EntryKind =
  | 'folder'
  | 'markdown'
  | 'text'
  | 'json'
  | 'csv'
  | 'html'
  | 'app'
  | 'zodiradoz'
  | 'slides'
  | 'contextMap';

/** The texts of new files that a user reads. */
export interface NewFileTemplates {
  readonly csvHeaders: readonly string[];
  readonly zodirAdoz: ZodirAdozDocumentDefaults;
}

type EntryNameErrorCode = 'name-required' | 'name-invalid' | 'name-unsupported' | 'delete-partial';

/**
 * The code selects the message for the user. The counts and the detail matter for "delete-partial"
 * alone and otherwise keep their defaults of 0 and null.
 */
export class EntryNameError extends Error {
  readonly code: EntryNameErrorCode;
  readonly deletedCount: number;
  readonly failedCount: number;
  /** What storage said, for "delete-partial". */
  readonly detail: FileFailure | null;

  constructor(
    code: EntryNameErrorCode,
    {
      deletedCount = 0,
      failedCount = 0,
      detail = null,
    }: Partial<Pick<EntryNameError, 'deletedCount' | 'failedCount' | 'detail'>> = {},
  ) {
    // The message is what storage said if there is a detail, and else the bare code, so it is not
    // meant for the user as it stands.
    super(detail?.message ?? code);
    this.name = 'EntryNameError';
    this.code = code;
    this.deletedCount = deletedCount;
    this.failedCount = failedCount;
    this.detail = detail;
  }
}

/** The endings that a name of the kind may have, and the one that it gets when it has none of them. */
const ENDINGS: Partial<Record<EntryKind, { readonly known: RegExp; readonly default: string }>> = {
  markdown: { known: /\.(?:md|markdown|mdx)$/i, default: '.md' },
  text: { known: /\.[^.\s]+$/, default: '.txt' },
  json: { known: /\.jsonl?$/i, default: '.json' },
  csv: { known: /\.(?:csv|tsv)$/i, default: '.csv' },
  html: { known: /\.x?html?$/i, default: '.html' },
  app: { known: /\.marrovekapp$/i, default: '.marrovekapp' },
  contextMap: { known: /\.contextmap$/i, default: CONTEXT_MAP_FILE_EXTENSION },
  zodiradoz: { known: /\.zodiradoz(?:\.json)?$/i, default: '.zodiradoz' },
};

/** The whole name of a new entry. */
export function validateEntryName(kind: EntryKind, rawName: string): string {
  // Trimming precedes every check, so a name of spaces counts as empty and the spaces do not end
  // up before an added ending.
  const name = rawName.trim();
  if (name === '') throw new EntryNameError('name-required');
  // The anchors belong to the dots alone: "." and ".." are refused as whole names, while a slash
  // or backslash is refused anywhere, since it would make the name a path.
  if (/^\.{1,2}$|[/\\]/.test(name)) throw new EntryNameError('name-invalid');
  // Slides are made to be taken to other computers, some of which refuse more.
  if (name.includes('\0') || (kind === 'slides' && /[<>:"|?*]|\.$/.test(name))) {
    throw new EntryNameError('name-unsupported');
  }
  // For slides the ending is removed, not added: "Talk.marrovekapp" and "Talk" both give "Talk".
  if (kind === 'slides') return name.replace(/\.marrovekapp$/i, '');
  const endings = ENDINGS[kind];
  // Folders have no entry in the table and keep their name as typed. The patterns are shared
  // between calls, which works because none has the g flag; with it, test() would remember a
  // position and give changing answers.
  return !endings || endings.known.test(name) ? name : name + endings.default;
}

const NEW_HTML = `<!doctype html>
<html lang="en">
<head>
  <meta charset="utf-8">
  <meta name="viewport" content="width=device-width, initial-scale=1">
  <title>Untitled</title>
</head>
<body>

</body>
</html>
`;

/**
 * Kinds without a format of their own, such as markdown and text, start empty. A new kind that is
 * not handled here does so too.
 */
export function createNewFileContent(kind: EntryKind, { csvHeaders, zodirAdoz }: NewFileTemplates): string {
  if (kind === 'json') return '{}\n';
  if (kind === 'html') return NEW_HTML;
  if (kind === 'app') return createUnconfiguredAppPreviewManifestContent();
  if (kind === 'contextMap') return createDefaultContextMapDocumentContent();
  if (kind === 'zodiradoz') return serializeZodirAdozDocument(createDefaultZodirAdozDocument(zodirAdoz));
  if (kind !== 'csv') return '';
  // One comma fewer than there are columns: 3 columns give ",,". Without the lower bound an empty
  // list would ask for -1 repetitions, which throws.
  const emptyRow = ','.repeat(Math.max(0, csvHeaders.length - 1));
  // The empty last item makes the text end with a line break.
  return [csvHeaders.join(','), emptyRow, emptyRow, ''].join('\n');
}

/** What went wrong with an entry, in the user's language. */
export function describeEntryNameError(error: unknown, t: MessageFormatter): string {
  if (error instanceof EntryNameError) {
    const { code, deletedCount: deleted, failedCount: failed, detail } = error;
    if (code === 'name-required') return t('workspace.node.error.nameRequired');
    if (code === 'name-invalid') return t('workspace.node.error.nameInvalid');
    if (code === 'name-unsupported') return t('workspace.node.error.nameUnsupported');
    // Reached by "delete-partial" because the other codes have returned above. A code added later
    // would also land here unless it gets its own line. The detail is isolated so that its writing
    // direction does not disturb the sentence around it.
    return t('workspace.node.error.deletePartial', {
      deleted,
      failed,
      detail: bidiIsolate(explainFailure(detail, t)),
    });
  }
  // Anything else, such as an error from storage, is left to the general explanation.
  return explainFailure(error, t);
}
