import { describe, expect, test } from 'vitest';
import { historyLocators } from './history.ts';
import { agentReferenceMentionText, normalizeAgentWorkspaceRelativePath } from './reference-identity.ts';
import { acceptsAgentAttachment, classifyAgentAttachment } from './reference-input.ts';
import { parseAgentIpcRequest, type AgentIpcChannel } from './requests.ts';
import { normalizeCapabilitySnapshot } from './runtime-capabilities.ts';
import { sanitizeAgentRuntimeDescriptor } from './runtime-descriptor.ts';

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

test.each([
  [{ mime: 'image/svg+xml' }, 'text'],
  [{ mime: 'text/html; charset=utf-8' }, 'text'],
  [{ name: 'Photo.PNG' }, 'image'],
  [{ mime: 'video/mp4', name: 'a.mp3' }, 'audio'],
  [{ mime: 'application/gzip', name: 'a.tar.gz' }, 'binary'],
])('%j is of the kind %s', (attachment, kind) => {
  expect(classifyAgentAttachment(attachment)).toBe(kind);
});

test('an older runtime that takes attachments takes pictures', () => {
  const { referenceInputs } = normalizeCapabilitySnapshot({ attachments: true, contextReferences: true });
  expect(referenceInputs.workspace).toEqual({ files: true, directories: true });
  expect(acceptsAgentAttachment(referenceInputs, { mime: 'image/png' })).toBe(true);
  expect(acceptsAgentAttachment(referenceInputs, { mime: 'text/plain' })).toBe(false);
});

test('of a runtime the page learns no path and no command', () => {
  const descriptor = sanitizeAgentRuntimeDescriptor({
    id: 'codex',
    displayName: ' Codex ',
    executablePath: '/usr/bin/codex',
    trust: { level: 'official', publisher: '' },
  });
  expect(descriptor).toEqual({
    id: 'codex',
    displayName: 'Codex',
    description: '',
    kind: 'native',
    iconKey: 'codex',
    priority: 0,
  });
});

test('one conversation that cannot be read fails its page of the history', () => {
  const good = { providerSessionId: 'a/b', updatedAt: '2026-01-01T02:00:00+02:00', title: ' ' };
  expect(historyLocators([good])).toEqual([
    {
      providerSessionId: 'a/b',
      title: 'Agent session',
      createdAt: '2026-01-01T00:00:00.000Z',
      updatedAt: '2026-01-01T00:00:00.000Z',
    },
  ]);
  expect(() => historyLocators([good, { providerSessionId: 'c' }])).toThrow('invalid session locator');
});

describe('requests of a page', () => {
  const command = { sessionId: 's', instanceId: 'i', commandId: 'c' };

  test('keep their known fields, and words as they were typed', () => {
    const start = { ...command, kind: 'start', prompt: ' go ' };
    const request = parseAgentIpcRequest('agent:command-dispatch', {
      ...start,
      model: '',
      projectContext: {},
    });
    expect(request).toEqual(start);
  });

  test('name a dropped file with all its blanks', () => {
    const request = { epoch: 'e', sources: [{ path: '/tmp/a.txt ' }] };
    expect(parseAgentIpcRequest('agent:reference-stage', request)).toEqual(request);
  });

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
    expect(() => parseAgentIpcRequest(channel, request)).toThrow(reason);
  });
});
