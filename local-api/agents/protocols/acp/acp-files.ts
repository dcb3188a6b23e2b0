import { lstat, mkdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import { isNothing } from '#shared/agents/contract/validation.ts';
import type { Fields } from '#shared/fields.ts';
import { mergeTexts } from '#shared/files/merge-texts.ts';
import { countChangedWords } from '#shared/files/text-changes.ts';
import { writeInFormOf } from '#shared/files/text-form.ts';
import { allowMissing } from '../../../files/allow-missing.ts';
import { decodeText } from '../../../files/decode-text.ts';
import { isSameOrInsidePath } from '../../../files/path-policy.ts';
import { readRegularFile } from '../../../files/regular-file.ts';
import { createFile } from '../../../files/replace-file.ts';
import {
  getWorkspaceFileVersion,
  serializeWorkspaceWrite,
  writeWorkspaceFileAtomic,
} from '../../../files/versioned-write.ts';
import { assertNotProtected, findWriteObstacle } from '../../../files/write-protection.ts';
import type { AgentPreparedReference } from '../../runtimes/agent-adapter.ts';

/*
 * Files that an agent has read or written for it. Nothing outside the project, but for what a prompt has named; a file is
 * replaced whole or not at all; and what others have written since the agent has read it stays.
 */

const MAX_BYTES = 4 * 1024 * 1024;
const MAX_LINES = 100_000;
const MAX_KNOWN_TEXTS = 64;

export function createAcpFiles(workspaceRoot: string, referencesOf: () => readonly AgentPreparedReference[]) {
  const canonicalRoot = realpath(workspaceRoot);
  canonicalRoot.catch(() => {}); // each request hears of it
  /** What the agent takes files to hold: as it has read or written them last. */
  const known = new Map<string, string>();

  function remember(file: string, text: string): void {
    known.delete(file);
    known.set(file, text);
    if (known.size > MAX_KNOWN_TEXTS) known.delete(known.keys().next().value!);
  }

  async function targetOf(given: unknown): Promise<{ readonly root: string; readonly target: string }> {
    const root = await canonicalRoot;
    if (typeof given !== 'string' || given === '' || given.length > 4_096) {
      throw new Error('ACP workspace path is invalid.');
    }
    return { root, target: path.resolve(root, given) };
  }

  async function read({ path: given, line, limit }: Fields): Promise<object> {
    const { root, target } = await targetOf(given);
    const file = await realpath(target).catch(() => {
      throw new Error('ACP workspace file does not exist.');
    });
    const isNamed = ({ path: named, entryType }: AgentPreparedReference) =>
      entryType === 'directory' ? isSameOrInsidePath(named, file) : named === file;
    if (!isSameOrInsidePath(root, file) && !referencesOf().some(isNamed)) {
      throw new Error(
        'ACP file access must stay inside the authorized workspace or a referenced read scope.',
      );
    }
    const text = decodeText(await readRegularFile(file, MAX_BYTES));
    if (text === null) throw new Error('ACP cannot read a binary file through the text-file delegate.');
    remember(file, text);
    if (isNothing(line) && isNothing(limit)) return { content: text };
    const first = Math.max(1, Math.trunc(Number(line)) || 1) - 1;
    const count = Math.min(MAX_LINES, Math.max(0, Math.trunc(Number(limit)) || 0)) || undefined;
    const lines = text.split(/\r?\n/u).slice(first, count && first + count);
    return { content: lines.join('\n') };
  }

  async function write({ path: given, content }: Fields): Promise<object> {
    if (typeof content !== 'string') throw new Error('ACP text-file writes require text content.');
    if (Buffer.byteLength(content) > MAX_BYTES) {
      throw new Error('ACP text-file write exceeds the 4 MB safety limit.');
    }
    const { root, target } = await targetOf(given);
    const assertInside = (place: string) => {
      if (isSameOrInsidePath(root, place)) return;
      throw new Error('ACP file access must stay inside the authorized workspace.');
    };
    assertInside(target);
    await serializeWorkspaceWrite(target, async () => {
      await makeRealFolder(root, path.dirname(target), assertInside);
      const status = await lstat(target).catch(allowMissing);
      if (status && !status.isFile()) throw new Error('ACP can only write regular workspace files.');
      let written = content;
      if (!status) await createFile(target, Buffer.from(content));
      else {
        assertNotProtected(status, await findWriteObstacle(target));
        const bytes = await readRegularFile(target, Number.MAX_SAFE_INTEGER);
        const text = decodeText(bytes);
        if (text === null) {
          throw new Error('ACP cannot replace a binary file through the text-file delegate.');
        }
        const base = known.get(target) ?? text;
        written = writeInFormOf(text, content); // many agents know nothing of how lines end
        const merged = base === text ? written : mergeInto(text, base, written);
        if (merged === null) {
          remember(target, text); // it has been told: what it writes next is meant
          throw new Error('The file has changed since it was read. Read it again before writing it.');
        }
        await writeWorkspaceFileAtomic(target, Buffer.from(merged), status, getWorkspaceFileVersion(bytes));
      }
      remember(target, written);
    });
    return {};
  }

  return { read, write };
}

/**
 * What an agent has changed, in the text as it is now: it may think for minutes between reading a file and writing it, and
 * the user types meanwhile. Null when both have changed one place.
 */
function mergeInto(current: string, read: string, written: string): string | null {
  // Fewer changes than in the text that it was given: it has looked into the file by itself.
  if (countChangedWords(current, written) < countChangedWords(read, written)) return written;
  return mergeTexts(read, current, written);
}

/** Folders that are missing are made, one below the other; none on the way may lead elsewhere. */
async function makeRealFolder(
  root: string,
  folder: string,
  assertInside: (place: string) => void,
): Promise<void> {
  let place = root;
  for (const name of path.relative(root, folder).split(path.sep).filter(Boolean)) {
    place = path.join(place, name);
    await mkdir(place).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error;
    });
    if (!(await lstat(place)).isDirectory()) {
      throw new Error('ACP write parent must remain a real workspace directory.');
    }
    assertInside(await realpath(place));
  }
}
