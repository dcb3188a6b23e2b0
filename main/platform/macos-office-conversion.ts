/*
 * Converts a .doc or .rtf file to DOCX with textutil and returns the bytes with the tool's remarks
 * as warnings. The source is checked before any process starts, the result is written to a
 * temporary folder of its own and read into memory, and the folder is removed whether or not this
 * succeeds.
 */
import { lstat, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { explained } from '#local-api/files/explained-failure.ts';
import { resolveExistingWorkspacePath } from '#local-api/files/path-policy.ts';
import { runProgram } from '#local-api/programs/run-program.ts';

/** Makes a DOCX package of an older word-processing file. Only some systems can do that. */
export type OfficeDocumentConverter = (
  rootPath: string,
  relativePath: string,
  options: { readonly signal: AbortSignal },
) => Promise<{ readonly bytes: Uint8Array; readonly warnings: readonly string[] }>;

const MAX_OFFICE_CONVERSION_INPUT_BYTES = 25 * 1024 * 1024;
/**
 * Limits what the tool prints, not the DOCX that it writes; the converted file is held to the
 * input limit.
 */
const MAX_OFFICE_CONVERSION_OUTPUT_BYTES = 8 * 1024 * 1024;
const OFFICE_CONVERSION_TIMEOUT_MS = 8_000;

/** The system's own text tool turns older documents into the package that the viewer reads. */
export const convertMacosOfficeDocumentToDocx: OfficeDocumentConverter = async (
  rootPath,
  relativePath,
  { signal },
) => {
  // Nothing has been touched yet at this point. Once the tool runs, the same signal is watched by
  // runProgram.
  assertWanted(signal);
  const source = await resolveExistingWorkspacePath(rootPath, relativePath);
  const status = await explained('Unable to read file metadata', lstat(source));
  if (status.isDirectory()) throw new Error('Selected path is a folder.');
  if (status.size > MAX_OFFICE_CONVERSION_INPUT_BYTES) {
    throw new Error('File is larger than the 25 MB Office preview limit.');
  }
  const { name, ext } = path.parse(source);
  // The case of the extension does not matter: "letter.DOC" passes as ".doc".
  if (!['.doc', '.rtf'].includes(ext.toLowerCase())) {
    throw new Error('Only .doc and .rtf files can be converted by this preview bridge.');
  }

  const folder = await mkdtemp(path.join(tmpdir(), 'marrovek-office-'));
  try {
    const target = path.join(folder, `${name}.docx`);
    const messages = await runTextutil(['-convert', 'docx', source, '-output', target], signal);
    // The await must stay inside the try block, or the folder would be removed while the file is
    // still being read.
    return { bytes: await readConverted(target), warnings: nonEmptyLines(messages) };
  } finally {
    // A failed removal is swallowed so that it cannot replace the result or the real error.
    await rm(folder, { recursive: true, force: true }).catch(() => {}); // the system empties its folder some day
  }
};

function assertWanted(signal: AbortSignal): void {
  if (signal.aborted) throw new Error('Office conversion was cancelled.');
}

/**
 * An exit code of 0 does not prove that a file was written, so the target is looked at before it
 * is read.
 */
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
  // A blank line trims to an empty string and yields an empty list, which flatMap drops: "\n a
  // font is missing \n" gives one entry.
  return text.split(/\r?\n/).flatMap((line) => line.trim() || []);
}

const STOPPED = {
  cancelled: 'was cancelled.',
  late: 'timed out.',
  long: 'output exceeded the 8 MB process output limit.',
};

/** What the tool has to say. It has ended in any case, so that nobody writes into the folder any more. */
async function runTextutil(args: readonly string[], signal: AbortSignal): Promise<string> {
  const limits = {
    timeoutMs: OFFICE_CONVERSION_TIMEOUT_MS,
    maxOutputBytes: MAX_OFFICE_CONVERSION_OUTPUT_BYTES,
  };
  const result = await explained('Office conversion failed', runProgram('textutil', args, limits, signal));
  // Comes before the exit code, so that a cancelled or late run is reported as such and not as a
  // failure of the tool.
  if (result.stopped) throw new Error(`Office conversion ${STOPPED[result.stopped]}`);
  if (result.code === 0) return result.stderr;
  // Without a message from the tool, the exit code is named, or the signal when there is no code.
  throw new Error(`Office conversion failed: ${result.stderr.trim() || (result.code ?? result.signal)}`);
}
