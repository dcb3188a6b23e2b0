import { randomUUID } from 'node:crypto';
import { open, readdir, readFile, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { parseFields, type Fields } from '#shared/fields.ts';
import { allowMissing } from '../../../files/allow-missing.ts';
import { createFile } from '../../../files/replace-file.ts';
import { HISTORY_PAGE, readHistoryPage, type AgentHistoryPage } from '../agent-history.ts';
import { promptOf } from './claude-history.ts';

/* The conversations that Claude Code keeps: a folder for each project, and in it a file for each conversation. */

const SESSION_FILE = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}\.jsonl$/u;
/** The first prompt stands near the beginning, and names near the end. */
const PEEK_BYTES = 64 * 1024;
/** Longer names of folders are cut, and end in a sign of their own. */
const MAX_FOLDER_NAME = 200;

/** Null when Claude Code no longer has it. */
export async function findClaudeTranscript(root: string, sessionId: string): Promise<string | null> {
  const name = `${sessionId}.jsonl`;
  if (!SESSION_FILE.test(name)) return null;
  const projects = path.join(root, 'projects');
  const folders = (await readdir(projects).catch(allowMissing)) ?? [];
  const files = folders.map((folder) => path.join(projects, folder, name));
  const found = await Promise.all(files.map((file) => stat(file).catch(() => null)));
  return files[found.findIndex((status) => status?.isFile() && status.size > 0)] ?? null;
}

/** Copies a conversation beside itself, or what came before a prompt, and answers the id of the copy. */
export async function copyClaudeTranscript(file: string, promptId: string | null): Promise<string> {
  const id = randomUUID();
  const whole = await readFile(file, 'utf8');
  const text = promptId === null ? whole : textBefore(whole, promptId);
  const nameOf = (sessionId: string) => `"sessionId":"${sessionId}"`;
  const copy = text.replaceAll(nameOf(path.basename(file, '.jsonl')), nameOf(id));
  const { mode } = await stat(file);
  await createFile(path.join(path.dirname(file), `${id}.jsonl`), Buffer.from(copy), mode & 0o777);
  return id;
}

/** Each message names the one before it. */
function textBefore(transcript: string, promptId: string): string {
  const lines = transcript.split('\n');
  const find = (id: string) =>
    lines.findIndex((line) => line.includes(id) && parseFields(line)?.['uuid'] === id);
  const { parentUuid, logicalParentUuid } = parseFields(lines[find(promptId)]) ?? {};
  const last = find(String(parentUuid ?? logicalParentUuid));
  if (last < 0) throw new Error('Claude Code has nothing from before this prompt.');
  return `${lines.slice(0, last + 1).join('\n')}\n`;
}

/** Those of one project, the newest first. */
export async function listClaudeSessions(
  root: string,
  workspaceRoot: string,
  cursor: string | null,
): Promise<AgentHistoryPage> {
  const folder = await realpath(workspaceRoot);
  const files = await listFiles(path.join(root, 'projects'), folder);
  const from = Number(cursor);
  const to = from + HISTORY_PAGE;
  const page = await Promise.all(files.slice(from, to).map((file) => readEntry(file, folder)));
  return readHistoryPage(
    page.filter((entry) => entry !== null),
    to < files.length ? String(to) : null,
  );
}

interface SessionFile {
  readonly path: string;
  readonly size: number;
  readonly changedAt: Date;
}

async function listFiles(projects: string, folder: string): Promise<readonly SessionFile[]> {
  const name = folder.replaceAll(/[^a-z\d]/giu, '-');
  const isOfProject = (each: string) =>
    name.length > MAX_FOLDER_NAME ? each.startsWith(name.slice(0, MAX_FOLDER_NAME)) : each === name;
  const folders = ((await readdir(projects).catch(allowMissing)) ?? []).filter(isOfProject);
  const names = await Promise.all(
    folders.map(async (each) =>
      (await readdir(path.join(projects, each)))
        .filter((file) => SESSION_FILE.test(file))
        .map((file) => path.join(projects, each, file)),
    ),
  );
  const files = await Promise.all(
    names.flat().map(async (file) => {
      const status = await stat(file).catch(() => null);
      return status?.isFile() ? [{ path: file, size: status.size, changedAt: status.mtime }] : [];
    }),
  );
  return files.flat().toSorted((one, other) => other.changedAt.getTime() - one.changedAt.getTime());
}

/** Null for one of another folder, and for one in which nobody has said anything. */
async function readEntry(file: SessionFile, folder: string) {
  const [beginning = [], end = []] = await peek(file);
  // A prompt with a picture is longer than what is read here.
  const other = file.size > PEEK_BYTES ? (end.find(({ cwd }) => cwd) ?? {}) : undefined;
  const first = beginning.find((row) => promptOf(row) !== null) ?? other;
  if (!first || first['isSidechain'] === true || (first['cwd'] ?? folder) !== folder) return null;
  const given = end.findLast(({ type }) => type === 'custom-title')?.['customTitle'];
  const made = end.findLast(({ type }) => type === 'ai-title')?.['aiTitle'];
  const last = end.findLast(({ type }) => type === 'last-prompt')?.['lastPrompt'];
  return {
    providerSessionId: path.basename(file.path, '.jsonl'),
    title: given || made || promptOf(first) || last || 'Claude Code session',
    createdAt: first['timestamp'],
    updatedAt: file.changedAt.toISOString(),
  };
}

async function peek({ path: file, size }: SessionFile): Promise<readonly (readonly Fields[])[]> {
  await using handle = await open(file);
  const length = Math.min(PEEK_BYTES, size);
  return Promise.all(
    [0, size - length].map(async (position) => {
      const { bytesRead, buffer } = await handle.read(Buffer.alloc(length), 0, length, position);
      const lines = buffer.toString('utf8', 0, bytesRead).split('\n');
      return lines.map(parseFields).filter((row) => row !== null);
    }),
  );
}
