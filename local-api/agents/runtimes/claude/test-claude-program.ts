/*
 * Answers JSON lines on standard input with JSON lines on standard output, and appends each
 * exchange to a file under HOME. Nothing is held in memory between prompts: the number of an
 * answer and the parent of a new row are read back from the file, so a later process with the same
 * session id and working directory goes on counting.
 */
import { randomUUID } from 'node:crypto';
import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { parseFields } from '#shared/fields.ts';

/*
 * Stands in for Claude Code where none is installed: it counts the prompts of a conversation, and keeps that as Claude Code
 * does.
 */

const sessionId = process.argv.at(-1)!.split('=')[1]!;
/**
 * Whatever is not a letter or digit becomes a dash, so /tmp/a_b gives -tmp-a-b.
 */
const folder = path.join(
  process.env['HOME']!,
  '.claude/projects',
  process.cwd().replaceAll(/[^a-z\d]/giu, '-'),
);
const file = path.join(folder, `${sessionId}.jsonl`);
mkdirSync(folder, { recursive: true });

const say = (record: object) => console.log(JSON.stringify(record));

createInterface({ input: process.stdin }).on('line', (line) => {
  const { type, request_id, uuid, message } = parseFields(line) ?? {};
  if (type === 'control_request') {
    const response = { models: [{ value: 'one' }], account: { apiKeySource: 'user' } };
    return say({ type: 'control_response', response: { subtype: 'success', request_id, response } });
  }
  // Each prompt adds two rows, so four kept rows give 4 / 2 + 1 = 3; without a file the list is
  // empty and the count starts at 1.
  const kept = existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [];
  const parentUuid = parseFields(kept.at(-1))?.['uuid'] ?? null;
  const text = `Answer ${kept.length / 2 + 1}.`;
  const answer = {
    type: 'assistant',
    uuid: randomUUID(),
    message: { id: uuid, content: [{ type: 'text', text }] },
  };
  const rows = [
    { type: 'user', uuid, parentUuid, message },
    { ...answer, parentUuid: uuid },
  ];
  appendFileSync(file, rows.map((row) => `${JSON.stringify({ ...row, sessionId })}\n`).join(''));
  say(answer);
  say({ type: 'result', subtype: 'success' });
});
