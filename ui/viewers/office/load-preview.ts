/*
 * Turns an office file into something a view can draw, or into a reason why it can't. The
 * extension decides whether the file is fetched at all and how, but the fetched bytes then decide
 * its kind. Workbooks go to the spreadsheet worker; the other kinds go through the office-text
 * worker, which takes the buffer and sends it back, so later steps must use the returned bytes.
 * Failures the user can act on become 'unsupported' results, while aborts and other fetch failures
 * are thrown.
 */
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import { codeOf, codedError, failureOf, type Failure } from '#shared/coded-error.ts';
import type { OfficeDocumentConverter } from '../../core/data-port.ts';
import { acquireEditorHostLease } from '../../documents/tasks/editor-host-leases.ts';
import { runEditorWorker } from '../../documents/tasks/editor-workers.ts';
import { getEditorTaskSignalOwner } from '../../documents/tasks/task-signal-owners.ts';
import { fetchOfficeArrayBuffer } from './fetch-file.ts';
// oxlint-disable-next-line import/default -- the bundler makes the address
import script from './office-text.worker.ts?worker&url';
import type { OfficeAnswer, OfficeQuestion, PresentationParts } from './office-text.worker.ts';
import { isCompoundFile } from './packages/compound-file.ts';
import { findZipDirectory } from './packages/zip-preflight.ts';
import type { OpenDocumentText, PresentationText } from './read-slide-texts.ts';
import { parseSpreadsheetInWorker } from './workbook/parse-in-worker.ts';
import type { SpreadsheetPreviewResult } from './workbook/workbook-model.ts';

/** What a file is, whatever its name says. */
export type OfficeKind = 'word' | 'spreadsheet' | 'presentation' | 'opendocument';

export type OfficePreviewResult =
  /** The bytes have been checked, and belong to whoever draws them. */
  | { readonly kind: 'word'; readonly bytes: ArrayBuffer }
  | ({ readonly kind: 'presentation' } & CheckedPresentation)
  | { readonly kind: 'spreadsheet'; readonly workbook: SpreadsheetPreviewResult }
  | ({ readonly kind: 'opendocument'; readonly title: string } & OpenDocumentText)
  | OfficeUnsupportedResult;

export interface CheckedPresentation extends PresentationParts {
  readonly bytes: ArrayBuffer;
}

/**
 * The failure is kept for 'conversionFailed', 'resourceRejected' and 'unsafePackage'. For the
 * other codes the code itself says enough.
 */
export interface OfficeUnsupportedResult {
  readonly kind: 'unsupported';
  readonly code:
    | 'conversionFailed'
    | 'legacyPresentation'
    | 'resourceRejected'
    | 'protected'
    | 'password'
    | 'unsafePackage'
    | 'format'
    | 'legacyWord'
    | 'richTextConverter';
  readonly failure?: Failure;
}

/**
 * Keys are small letters without a dot. The ods and ots endings count as spreadsheets, so they go
 * to the workbook parser and not to the text reader for OpenDocument.
 */
const KINDS: Readonly<Record<string, OfficeKind>> = {
  ...fill('docx doc rtf', 'word'),
  ...fill('xlsx xls xlsm xlsb ods ots', 'spreadsheet'),
  ...fill('pptx ppsx ppt pps', 'presentation'),
  ...fill('odt odp ott otp', 'opendocument'),
};
/** What is said of files that nobody here can read as they are. */
const OLD_FORMATS: Readonly<Record<string, OfficeUnsupportedResult['code']>> = {
  doc: 'legacyWord',
  rtf: 'richTextConverter',
  ppt: 'legacyPresentation',
  pps: 'legacyPresentation',
};
/**
 * Tried in this order, and the first part found decides.
 */
const MAIN_PARTS: readonly (readonly [part: string, kind: OfficeKind])[] = [
  ['word/document.xml', 'word'],
  ['xl/workbook.xml', 'spreadsheet'],
  ['ppt/presentation.xml', 'presentation'],
];
const MIB = 1024 ** 2;
/** What the workers take. */
const MAX_BYTES = 26 * MIB;
/**
 * Also settles which kinds checkOfficePackage accepts. Spreadsheets have no entry because they are
 * parsed elsewhere.
 */
const LIMITS = {
  word: { maxEntryBytes: 32 * MIB, maxTotalBytes: 128 * MIB, maxWordStartTags: 250_000 },
  presentation: { maxEntryBytes: 64 * MIB, maxTotalBytes: 192 * MIB, maxWordStartTags: 250_000 },
  opendocument: { maxEntryBytes: 16 * MIB, maxTotalBytes: 64 * MIB, maxWordStartTags: 250_000 },
} as const;
const CHECK_MS = 15_000;

interface OfficePreviewRequest {
  readonly path: string;
  readonly name: string;
  readonly extension: string;
  readonly fileUrl: string | null;
  /**
   * The smaller of this and MAX_BYTES applies.
   */
  readonly maxSourceBytes: number;
  /** Null where the system converts no such file. */
  readonly convert: OfficeDocumentConverter | null;
  /** Of the reader: numbers and dates in workbooks follow it. */
  readonly locale: string;
  readonly signal: AbortSignal;
}

/** Fetches an office file and has it checked before anything else reads it. What the user can act on is a result. */
export async function loadOfficePreview(request: OfficePreviewRequest): Promise<OfficePreviewResult> {
  const { extension, name, locale, signal } = request;
  const usual = KINDS[extension];
  // Nothing is fetched for an ending that is not listed.
  if (!usual) return unsupported('format');
  // Undefined for xls, although it is an old format too: its compound file can be parsed, so it is
  // fetched like a new one.
  const old = OLD_FORMATS[extension];

  let bytes: ArrayBuffer | null;
  try {
    bytes = old ? await fetchRenamedPackage(request) : await fetchFile(request);
    // Bytes can be null only for the old endings, so this converts doc and rtf files that are no
    // renamed packages. An old ppt stays null and is answered below as 'legacyPresentation'.
    if (!bytes && usual === 'word' && request.convert) bytes = await convertToWord(request);
  } catch (error) {
    // An abort is no fault of the file, so it must not become a result.
    if (signal.aborted) throw error;
    if (old && codeOf(error) === 'CONVERSION_UNSUPPORTED') return unsupported(old);
    if (old) return unsupported('conversionFailed', error);
    if (codeOf(error) === 'OFFICE_FILE_TOO_LARGE') return unsupported('resourceRejected', error);
    throw error;
  }
  // Only the old endings leave bytes null, which is why the code is there to be used.
  if (!bytes) return unsupported(old!);
  // The content wins over the name: a workbook called report.docx is opened as a workbook. The
  // ending counts only when the content tells nothing. Converted files pass through here as well.
  const kind = findKind(bytes) ?? usual;
  if (kind === 'spreadsheet') {
    try {
      return { kind, workbook: await parseSpreadsheetInWorker(bytes, locale, signal) };
    } catch (error) {
      if (signal.aborted) throw error;
      const [hasPassword, isOther] = ['OFFICE_PASSWORD', 'NO_WORKBOOK'].map((code) => codeOf(error) === code);
      // Every compound file is taken for a spreadsheet by findKind, and Office wraps encrypted
      // packages in compound files. A docx or pptx with a password therefore ends up here, with no
      // workbook to be found in it.
      if ((hasPassword || isOther) && usual !== 'spreadsheet') return unsupported('protected');
      if (hasPassword) return unsupported('password');
      return isOther ? unsupported('format') : unsupported('unsafePackage', error);
    }
  }
  try {
    // Word needs the check alone, since its preview draws from the bytes. The other two name the
    // reader that the worker should run.
    const wanted = { word: null, presentation: 'slides', opendocument: 'opendocument' } as const;
    const checked = await checkOfficePackage(bytes, kind, wanted[kind], signal);
    // The buffer passed in was moved to the worker and is empty here by now, so the one that came
    // back is handed on.
    if (kind === 'word') return { kind, bytes: checked.bytes };
    if (kind === 'opendocument') return { kind, title: name, ...(checked.text as OpenDocumentText) };
    return { kind, bytes: checked.bytes, ...(checked.text as PresentationParts) };
  } catch (error) {
    if (signal.aborted) throw error;
    return codeOf(error) === 'OFFICE_PASSWORD'
      ? unsupported('protected')
      : unsupported('unsafePackage', error);
  }
}

/** The text of a presentation that can't be drawn. Takes the bytes. */
export async function readPresentationText(
  bytes: ArrayBuffer,
  signal: AbortSignal,
): Promise<PresentationText> {
  const { text } = await checkOfficePackage(bytes, 'presentation', 'presentation', signal);
  return text as PresentationText;
}

function checkOfficePackage(
  bytes: ArrayBuffer,
  kind: keyof typeof LIMITS,
  text: OfficeQuestion['text'],
  signal: AbortSignal,
): Promise<Exclude<OfficeAnswer, { failure: Failure }>> {
  // Word files and presentations share one package format and differ only in their limits.
  const question: OfficeQuestion = {
    bytes,
    kind: kind === 'opendocument' ? kind : 'ooxml',
    limits: LIMITS[kind],
    text,
  };
  // The size is read while the options are built, before the transfer empties the buffer.
  return runEditorWorker(text ? 'office-text' : 'office-validation', {
    script,
    signal,
    inputBytes: bytes.byteLength,
    timeoutMs: CHECK_MS,
    message: question,
    transfer: [bytes],
    // The worker sends failures as plain data. Throwing them again with their code lets
    // loadOfficePreview recognise 'OFFICE_PASSWORD'.
    decode(data) {
      const answer = data as OfficeAnswer;
      if ('failure' in answer) throw codedError(answer.failure.code ?? '', answer.failure.message);
      return answer;
    },
  });
}

/**
 * Needs a fileUrl that is not null; useOfficePreview starts no load without one.
 */
function fetchFile({ fileUrl, maxSourceBytes, signal }: OfficePreviewRequest): Promise<ArrayBuffer> {
  return fetchOfficeArrayBuffer(fileUrl!, Math.min(maxSourceBytes, MAX_BYTES), signal);
}

/** Many a document with an old ending is a new one under another name. Null for those that are as old as they say. */
async function fetchRenamedPackage(request: OfficePreviewRequest): Promise<ArrayBuffer | null> {
  const bytes = await fetchFile(request).catch(() => null);
  // The catch above swallows aborts along with failed fetches. Without this line, closing the view
  // would look like a truly old file and start a conversion.
  request.signal.throwIfAborted();
  return bytes && isPackage(bytes) ? bytes : null;
}

/** By a program of the system, which ends with the view. */
async function convertToWord({ path, convert, signal }: OfficePreviewRequest): Promise<ArrayBuffer> {
  // Where the signal has no known owner, the path serves to tell one conversion from another.
  const owner = getEditorTaskSignalOwner(signal) ?? { scope: 'renderer', instance: path, generation: 0 };
  const lease = acquireEditorHostLease(
    owner,
    async (stopped) => ({ value: await convert!(path, { signal: stopped }), async release() {} }),
    signal,
  );
  // The lease is closed whether the conversion succeeds or fails, and the caller waits for that.
  try {
    return (await lease.ready).arrayBuffer;
  } finally {
    await lease.close();
  }
}

/**
 * The code is part of the message key, so each new code needs a text of its own: 'legacyWord'
 * reads editor.office.unsupported.legacyWord.
 */
export function formatOfficeUnsupported(
  { code, failure }: OfficeUnsupportedResult,
  extension: string,
  t: MessageFormatter,
): string {
  const detail = failure ? bidiIsolate(explainFailure(failure, t)) : t('editor.office.unknownError');
  return t(`editor.office.unsupported.${code}`, { detail, extension: bidiIsolate(`.${extension}`) });
}

/**
 * Without an error the failure key is left out altogether.
 */
function unsupported(code: OfficeUnsupportedResult['code'], error?: unknown): OfficeUnsupportedResult {
  return { kind: 'unsupported', code, ...(error !== undefined && { failure: failureOf(error) }) };
}

/** What is in a file tells what it is, whatever its name says. */
function findKind(bytes: ArrayBuffer): OfficeKind | null {
  const all = new Uint8Array(bytes);
  if (isCompoundFile(all)) return 'spreadsheet'; // of the old formats the only one that can be read
  if (!isPackage(bytes)) return null;
  // A ZIP entry starts with 30 fixed bytes, then its name. OpenDocument stores an uncompressed
  // entry called mimetype first, so name and content read as one string. For an ods that is 54
  // characters, which fits in the 69 taken here.
  const start = readLatin(all.subarray(30, 99));
  if (start.startsWith('mimetypeapplication/vnd.oasis.opendocument.')) {
    return start.includes('.spreadsheet') ? 'spreadsheet' : 'opendocument';
  }
  // Entry names are not compressed in the directory, so a plain text search finds them without
  // unpacking anything.
  const contents = readLatin(findZipDirectory(all));
  return MAIN_PARTS.find(([part]) => contents.includes(part))?.[1] ?? null;
}

/**
 * The minimum matters for files of fewer than two bytes, where a longer view would throw a
 * RangeError.
 */
function isPackage(bytes: ArrayBuffer): boolean {
  return readLatin(new Uint8Array(bytes, 0, Math.min(2, bytes.byteLength))) === 'PK';
}

/**
 * One character for each byte, whatever the byte, so binary data can be searched as text without
 * decoding errors.
 */
function readLatin(bytes: Uint8Array): string {
  return new TextDecoder('latin1').decode(bytes);
}

/**
 * For example, 'docx doc' and 'word' give { docx: 'word', doc: 'word' }.
 */
function fill(extensions: string, kind: OfficeKind): Record<string, OfficeKind> {
  return Object.fromEntries(extensions.split(' ').map((extension) => [extension, kind]));
}
