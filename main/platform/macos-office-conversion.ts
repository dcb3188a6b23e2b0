import { spawn } from 'node:child_process';
import { lstat, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { explained } from '#local-api/files/explained-failure.ts';
import { resolveExistingWorkspacePath } from '#local-api/files/path-policy.ts';

/** Makes a DOCX package of an older word-processing file. Only some systems can do that. */
export type OfficeDocumentConverter = (
  rootPath: string,
  relativePath: string,
  options: { readonly signal: AbortSignal },
) => Promise<{ readonly bytes: Uint8Array; readonly warnings: readonly string[] }>;

const MAX_OFFICE_CONVERSION_INPUT_BYTES = 25 * 1024 * 1024;
const MAX_OFFICE_CONVERSION_OUTPUT_BYTES = 8 * 1024 * 1024;
const OFFICE_CONVERSION_TIMEOUT_MS = 8_000;
/** What a tool gets that has been asked to end. */
const ENDING_MS = 2_000;

/** The system's own text tool turns older documents into the package that the viewer reads. */
export const convertMacosOfficeDocumentToDocx: OfficeDocumentConverter = async (
  rootPath,
  relativePath,
  { signal },
) => {
  assertWanted(signal);
  const source = await resolveExistingWorkspacePath(rootPath, relativePath);
  const status = await explained('Unable to read file metadata', lstat(source));
  if (status.isDirectory()) throw new Error('Selected path is a folder.');
  if (status.size > MAX_OFFICE_CONVERSION_INPUT_BYTES) {
    throw new Error('File is larger than the 25 MB Office preview limit.');
  }
  const { name, ext } = path.parse(source);
  if (!['.doc', '.rtf'].includes(ext.toLowerCase())) {
    throw new Error('Only .doc and .rtf files can be converted by this preview bridge.');
  }

  const folder = await mkdtemp(path.join(tmpdir(), 'marrovek-office-'));
  try {
    const target = path.join(folder, `${name}.docx`);
    const messages = await runTextutil(['-convert', 'docx', source, '-output', target], signal);
    return { bytes: await readConverted(target), warnings: nonEmptyLines(messages) };
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {}); // the system empties its folder some day
  }
};

function assertWanted(signal: AbortSignal): void {
  if (signal.aborted) throw new Error('Office conversion was cancelled.');
}

async function readConverted(file: string): Promise<Uint8Array> {
  const failure = 'Office conversion did not produce a DOCX file';
  const status = await explained(failure, lstat(file));
  if (!status.isFile()) throw new Error(`${failure}.`);
  if (status.size > MAX_OFFICE_CONVERSION_INPUT_BYTES) {
    throw new Error('Converted DOCX is larger than the 25 MB Office preview limit.');
  }
  return readFile(file);
}

function nonEmptyLines(text: string): readonly string[] {
  return text.split(/\r?\n/).flatMap((line) => line.trim() || []);
}

/** What the tool has to say. It has ended in any case, so that nobody writes into the folder any more. */
async function runTextutil(args: readonly string[], signal: AbortSignal): Promise<string> {
  const child = spawn('textutil', args, { stdio: ['ignore', 'pipe', 'pipe'] });
  const timers: NodeJS.Timeout[] = [];
  let reason: string | null = null;
  const end = (why: string): void => {
    reason ??= why;
    child.kill();
    timers.push(setTimeout(() => child.kill('SIGKILL'), ENDING_MS));
  };
  const cancel = () => end('was cancelled.');
  signal.addEventListener('abort', cancel, { once: true });
  timers.push(setTimeout(() => end('timed out.'), OFFICE_CONVERSION_TIMEOUT_MS));

  let errors = '';
  let bytes = 0;
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => {
      bytes += Buffer.byteLength(text);
      if (bytes > MAX_OFFICE_CONVERSION_OUTPUT_BYTES) {
        end('output exceeded the 8 MB process output limit.');
      } else if (stream === child.stderr) {
        errors += text;
      }
    });
  }
  try {
    const { promise, resolve, reject } = Promise.withResolvers<number | NodeJS.Signals | null>();
    child.once('error', reject);
    child.once('close', (code, endSignal) => resolve(code ?? endSignal));
    const outcome = await promise.catch((error: Error) => {
      throw new Error(`Office conversion failed: ${error.message}`, { cause: error });
    });
    if (outcome === 'SIGTERM') reason ??= 'timed out.';
    if (reason !== null) throw new Error(`Office conversion ${reason}`);
    if (outcome !== 0) throw new Error(`Office conversion failed: ${errors.trim() || String(outcome)}`);
    return errors;
  } finally {
    for (const timer of timers) clearTimeout(timer);
    signal.removeEventListener('abort', cancel);
  }
}
