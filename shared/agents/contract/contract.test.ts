/*
 * Pins down what callers of the contract helpers may rely on: how project paths and mentions are
 * written, which kind a file counts as, when references are refused, and what a request of a page
 * looks like once parsed. Path, kind and refusal cases are plain input and output. The request
 * cases go through `parseAgentIpcRequest` with a channel name, as the rules depend on the channel.
 */
import { describe, expect, test } from 'vitest';
import { agentReferenceMentionText, normalizeAgentWorkspaceRelativePath } from './reference-identity.ts';
import { checkReferences, classifyAgentAttachment } from './reference-input.ts';
import { parseAgentIpcRequest, type AgentIpcChannel } from './requests.ts';

// Empty and `.` segments vanish and backslashes become slashes, while a path that names nothing
// else stays `.`. Three dots are an ordinary name. `a/../b` gives null although it would end
// inside the project: any `..` segment here refuses the path instead of being resolved.
test.each([
  ['a//b/./c/', 'a/b/c'],
  ['a\\b', 'a/b'],
  ['./.', '.'],
  ['...', '...'],
  ['a/../b', null],
  ['/etc/x', null],
  ['c:x', null],
  ['a\u0000b', null],
])('the path %j within a project is %j', (path, normalized) => {
  expect(normalizeAgentWorkspaceRelativePath(path)).toBe(normalized);
});

test('a reference to another folder says to which', () => {
  const text = agentReferenceMentionText({
    id: 'r',
    kind: 'workspace-entry',
    entryType: 'file',
    relativePath: 'docs/a.md',
    displayName: 'a.md',
    workspaceName: 'Notes',
    status: 'ready',
  });
  expect(text).toBe('@docs/a.md · Notes');
});

// SVG counts as text, not as a picture, and parameters after the MIME type do not matter. For
// `a.mp3` sent as `video/mp4` the ending of the name decides.
test.each([
  [{ mime: 'image/svg+xml' }, 'text'],
  [{ mime: 'text/html; charset=utf-8' }, 'text'],
  [{ name: 'Photo.PNG' }, 'image'],
  [{ mime: 'video/mp4', name: 'a.mp3' }, 'audio'],
  [{ mime: 'application/gzip', name: 'a.tar.gz' }, 'binary'],
])('%j is of the kind %s', (attachment, kind) => {
  expect(classifyAgentAttachment(attachment)).toBe(kind);
});

test('files that an agent does not take are refused, and those that are too many with others', () => {
  const abilities = { fork: false, compaction: false, steer: false, steerWithFiles: false };
  const capabilities = { ...abilities, maxPictureBytes: 5 * 1024 * 1024 };
  const file = (displayName: string, mime: string, megabytes: number) =>
    ({ kind: 'staged-attachment', displayName, mime, size: megabytes * 1024 * 1024 }) as const;
  // The total may reach 25 MiB. `a.png` has exactly the 5 MiB allowed for a picture and passes;
  // `b.png`, `c.bmp` and `d.mp3` are refused on their own account and add nothing to the sum. With
  // `e.csv` it stands at 5 + 18 = 23, and `f.zip` would make it 26. `g.mp4` fails with a single
  // byte, so the file that went over still counts.
  const refusals = checkReferences(
    [
      file('a.png', 'image/png', 5),
      file('b.png', 'image/png', 6),
      file('c.bmp', 'image/bmp', 1),
      file('d.mp3', 'audio/mpeg', 1),
      file('e.csv', 'text/csv', 18),
      file('f.zip', 'application/zip', 3),
      { kind: 'workspace-entry', displayName: 'g.mp4', mime: 'video/mp4', size: 1 },
    ],
    capabilities,
  );
  expect(refusals.map((refusal) => refusal?.code)).toEqual([
    undefined,
    'reference-size',
    'file-unsupported',
    'file-unsupported',
    undefined,
    'reference-total-size',
    'reference-total-size',
  ]);
  // A limit of zero means that the agent takes no pictures at all, so the code speaks of the
  // file's type and not of its size.
  const [blind] = checkReferences([file('a.png', 'image/png', 1)], { ...capabilities, maxPictureBytes: 0 });
  expect(blind?.code).toBe('file-unsupported');
});

describe('requests of a page', () => {
  const command = { sessionId: 's', instanceId: 'i', commandId: 'c' };

  // The empty `model` and the unknown `projectContext` are gone from the result, but the blanks
  // around the prompt stay.
  test('keep their known fields, and words as they were typed', () => {
    const start = { ...command, kind: 'start', prompt: ' go ' };
    const request = parseAgentIpcRequest('agent:command-dispatch', {
      ...start,
      model: '',
      projectContext: {},
    });
    expect(request).toEqual(start);
  });

  // A blank at the end can belong to a file's name, so trimming the path would point to another
  // file.
  test('name a dropped file with all its blanks', () => {
    const request = { epoch: 'e', sources: [{ path: '/tmp/a.txt ' }] };
    expect(parseAgentIpcRequest('agent:reference-stage', request)).toEqual(request);
  });

  // One source of 20 MiB fits into the 25 MiB, two make 40. That is why the error names the second
  // source, `sources[1]`.
  const bytes = new Uint8Array(20 * 1024 * 1024);
  const entry = { id: 'r', kind: 'workspace-entry', entryType: 'file', displayName: 'a', status: 'ready' };
  const startWith = (reference: object) => ({
    ...command,
    kind: 'start',
    prompt: '',
    references: [reference],
  });
  test.each<[string, AgentIpcChannel, object | null]>([
    ['itemId is invalid', 'agent:session-create', null],
    ['sessionId is invalid', 'agent:session-fork', { sessionId: '../x' }],
    ['kind must be one of start, steer', 'agent:command-dispatch', { ...command, kind: 'stop' }],
    ['turnId is invalid', 'agent:command-dispatch', { ...command, kind: 'interrupt' }],
    [
      'references[0].status must be ready before submission',
      'agent:command-dispatch',
      startWith({ ...entry, status: 'resolving' }),
    ],
    [
      'references[0].relativePath must remain workspace-relative',
      'agent:command-dispatch',
      startWith({ ...entry, relativePath: 'a/../../b' }),
    ],
    [
      'sources[1] exceeds the 25 MB inline byte limit',
      'agent:reference-stage',
      {
        epoch: 'e',
        sources: [
          { name: 'a', bytes },
          { name: 'b', bytes },
        ],
      },
    ],
  ])('%s', (reason, channel, request) => {
    // Given a string, `toThrow` looks for it within the message, so a reason in the table may be
    // just the start of a longer one.
    expect(() => parseAgentIpcRequest(channel, request)).toThrow(reason);
  });
});
