/*
 * Runs a navigation port on two simple link finders and a resolver that decides by the target's
 * name, with spies in place of both ways to open. The table pins down what a raw value resolves
 * to. The last test pins down which references reach the spies, and relies on the order of its
 * calls, since the spies collect them.
 */
import { expect, test, vi } from 'vitest';
import { createDocumentNavigationPort } from './document-navigation.ts';

const markdown = {
  findWikiLink(text: string) {
    const found = /\[\[([^|\]]+)(?:\|([^\]]+))?\]\]/.exec(text);
    if (!found) return null;
    const [whole, target = '', alias] = found;
    // `to` is exclusive. In `[[plan]] later` it is 8 while the text has 14 characters, so the link
    // is not the whole value and the result is null.
    return { from: found.index, to: found.index + whole.length, target, label: alias ?? target };
  },
  findMarkdownLink(text: string) {
    const found = /\[([^\]]+)\]\(([^)]+)\)/.exec(text);
    if (!found) return null;
    const [whole, label = '', href = ''] = found;
    return { from: found.index, to: found.index + whole.length, label, href };
  },
};

function setUp() {
  const openWorkspaceCandidates = vi.fn();
  const openExternalUrl = vi.fn();
  const port = createDocumentNavigationPort({
    markdown,
    resolveWorkspaceReference: (_, target) => {
      // `gone` leaves nothing to open, while `gone/perhaps` is just as missing but has one place
      // to try.
      if (target.startsWith('gone'))
        return {
          exists: false,
          ambiguous: false,
          path: null,
          candidatePaths: target === 'gone' ? [] : ['x'],
        };
      // The repeated `a.md` and the empty path are there to be dropped: `a.md` and `b/a.md` must
      // remain, in this order.
      return {
        exists: true,
        ambiguous: target === 'two',
        path: 'a.md',
        candidatePaths: ['a.md', '', 'b/a.md'],
      };
    },
    openWorkspaceCandidates,
    openExternalUrl,
  });
  return { port, openWorkspaceCandidates, openExternalUrl };
}

// Neighbouring cases differ on purpose. `//host/a` alone is a workspace path, but inside a
// markdown link it counts as an address and fails to parse without a base. The tab after
// `./plan.md` is denied although trimming would remove it, because the raw value is tested.
// `C:\notes` looks like a scheme named `c:`.
test.each([
  [' [[plan#May|Plan]] ', { syntax: 'wiki-link', label: 'Plan', target: 'plan#May', status: 'resolved' }],
  ['[[two]]', { status: 'ambiguous', candidatePaths: ['a.md', 'b/a.md'] }],
  ['[[gone]]', { status: 'missing' }],
  ['[[plan]] later', null],
  ['[Plan](plan.md)', { syntax: 'markdown-link', target: 'plan.md' }],
  ['[x](file:///etc/passwd)', { kind: 'denied', reason: 'unsafe-protocol', label: 'x' }],
  ['[x](//host/a)', { kind: 'denied', reason: 'invalid-url' }],
  ['https://example.org/a b', { kind: 'external', href: 'https://example.org/a%20b' }],
  ['https://me@example.org', { kind: 'denied', reason: 'credentials' }],
  ['mailto:', { kind: 'denied', reason: 'invalid-url' }],
  [String.raw`C:\notes`, { kind: 'denied', reason: 'unsafe-protocol' }],
  ['https://example.org/%0a', { kind: 'denied', reason: 'control-character' }],
  ['./plan.md\t', { kind: 'denied', reason: 'control-character' }],
  ['//host/a', { kind: 'workspace', syntax: 'workspace-path' }],
  ['plan.md', null],
])('%j', (raw, expected) => {
  const reference = setUp().port.resolveReference('source.csv', raw);
  if (expected) expect(reference).toMatchObject({ raw, ...expected });
  else expect(reference).toBeNull();
});

test('opens only what it has made itself and may open', () => {
  const { port, openExternalUrl, openWorkspaceCandidates } = setUp();
  const address = port.resolveReference('', 'https://example.org')!;
  // A copy with equal fields is still another object, and the port admits by identity.
  void port.openReference({ ...address });
  void port.openReference(port.resolveReference('', '[[gone]]')!);
  expect(openExternalUrl).not.toHaveBeenCalled();
  expect(openWorkspaceCandidates).not.toHaveBeenCalled();
  void port.openReference(address);
  void port.openReference(port.resolveReference('', '[[two]]')!);
  // The slash at the end comes from URL parsing: the normalized address is opened, not the text as
  // written.
  expect(openExternalUrl).toHaveBeenCalledWith('https://example.org/');
  expect(openWorkspaceCandidates).toHaveBeenCalledWith(['a.md', 'b/a.md']);
  void port.openReference(port.resolveReference('', '[[gone/perhaps]]')!);
  expect(openWorkspaceCandidates).toHaveBeenLastCalledWith(['x']);
});
