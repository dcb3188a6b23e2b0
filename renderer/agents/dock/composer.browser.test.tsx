/*
 * Drives the real composer in a browser against a conversation whose desktop is a stub. Each test
 * opens one, types through the keyboard or the DevTools protocol, and compares the draft in the
 * store with the chips in the page. The session and the file lookup are promises that the test
 * settles itself, so it decides at which point of the typing an answer or a failure arrives.
 */
import { expect, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { EMPTY_AGENT_DISPLAY } from '#shared/agents/contract/display.ts';
import type { AgentDraftReference } from '#shared/agents/contract/references.ts';
import { render } from '#ui/fixtures/render.tsx';
import '#ui/kit/styles/index.css';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import { createAgentConversation, type AgentDesktop } from '../conversation/agent-conversation.ts';
import { Composer } from './composer.tsx';

/** A composer whose agent is still starting. */
function open() {
  // Typed as never, so that a plain value does not fit; the test that lets the session start has
  // to cast its answer.
  const creation = Promise.withResolvers<never>();
  const found = Promise.withResolvers<readonly AgentDraftReference[]>();
  const desktop = {
    onSessionRuntimeFailure: () => () => {},
    createAgentSession: () => creation.promise,
    resolveAgentWorkspaceReferences: () => found.promise,
    revokeAgentAttachments: async () => {},
  } as Partial<AgentDesktop> as AgentDesktop;
  // The conversation gets a random item id because sessionStorage is shared by the tests on this
  // page.
  const conversation = createAgentConversation({
    desktop,
    project: { projectId: 'garden', generation: 1, rootPath: '/garden' } as never,
    itemId: crypto.randomUUID(),
    runtimeId: 'aster',
    target: null,
    storage: sessionStorage,
  });
  // Subscribes to the store, so the composer is drawn again with each new state as it would be in
  // the application.
  function Shown() {
    const state = useStoreState(conversation);
    return <Composer conversation={conversation} state={state} agentName="Aster" isFocused />;
  }
  render(<Shown />);
  // Not awaited: the session stays pending until a test settles `creation`.
  void conversation.start();
  const field = page.getByRole('textbox', { name: 'Message Aster' });
  return {
    conversation,
    creation,
    found,
    field,
    // The text is read from the store and the chips from the page, so comparing both shows whether
    // the editor and the draft agree.
    text: () => conversation.getState().draft.text,
    chips: () =>
      [...document.querySelectorAll('.desktop-agent-prompt-mention')].map((chip) => chip.textContent),
  };
}

/**
 * Each call gives the whole composed text, not the added part, and puts the caret at its end: for
 * 'にほ' both selection ends are 2.
 */
async function compose(text: string): Promise<void> {
  const devTools = cdp() as unknown as { send(method: string, details: object): Promise<void> };
  const place = { selectionStart: text.length, selectionEnd: text.length };
  await devTools.send('Input.imeSetComposition', { text, ...place });
}

const plan = { path: 'plan.md', name: 'plan.md', entryType: 'file' } as const;

test('a file stands once where it was put, goes with its chip, and comes back with it', async () => {
  const { conversation, found, field, text, chips } = open();
  await userEvent.click(field);
  await userEvent.keyboard('Read and tell');
  // Eight steps back from the end of 'Read and tell' put the caret at offset 5, just before 'and'.
  await userEvent.keyboard('{ArrowLeft>8/}');
  // Added twice on purpose: one mention must result. It brings its own trailing space, which is
  // why 'first ' can follow directly.
  conversation.references.addEntries([plan]);
  conversation.references.addEntries([plan]);
  await userEvent.keyboard('first ');
  expect(text()).toBe('Read @plan.md first and tell');

  // It has another name than it seemed, since it was a link.
  const reference = {
    id: 'known',
    relativePath: 'docs/plan.md',
    displayName: 'plan.md',
    status: 'ready',
  } as const;
  // Both lookups wait on this same promise. Its answer replaces the path in the chip, and the '!'
  // typed afterwards shows that the caret stayed behind 'first '.
  found.resolve([{ kind: 'workspace-entry', entryType: 'file', ...reference }]);
  await vi.waitFor(() => expect(chips()).toEqual(['@docs/plan.md']));
  await userEvent.keyboard('!');
  expect(text()).toBe('Read @docs/plan.md first !and tell');

  // Typing over the selection must drop the reference together with its chip, and undo must
  // restore both, not just the words.
  await userEvent.keyboard('{Control>}a{/Control}.');
  expect([text(), conversation.draftReferences()]).toEqual(['.', []]);
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(text()).toBe('Read @docs/plan.md first !and tell');
  expect(conversation.draftReferences()).toHaveLength(1);
});

test('the key that underlines elsewhere takes nothing away', async () => {
  const { field, text } = open();
  await userEvent.click(field);
  await userEvent.keyboard('Read{Control>}u{/Control} and tell');
  expect(text()).toBe('Read and tell');
});

test('a file moves along with the words around it', async () => {
  const { conversation, field, text, chips } = open();
  await userEvent.click(field);
  await userEvent.keyboard('Read ');
  conversation.references.addEntries([plan]);
  await userEvent.keyboard('first');
  // Control stays down for both keys: select all, then cut. The cut text remains on the clipboard
  // for the real paste further down.
  await userEvent.keyboard('{Control>}ax{/Control}');
  expect([text(), conversation.draftReferences()]).toEqual(['', []]);
  // A synthetic event carries its own data and leaves the system clipboard alone. The three words
  // contain the mention's text, but with letters before it, a path after it or a longer extension,
  // so none may become a chip.
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', 'ada@plan.md @plan.md/a @plan.mdx'); // means other things
  const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
  field.element().dispatchEvent(paste);
  expect(chips()).toEqual([]);
  await userEvent.keyboard('{Control>}a{/Control}{Backspace}');
  await userEvent.keyboard('Please: {Control>}v{/Control}');
  expect([text(), chips()]).toEqual(['Please: Read @plan.md first', ['@plan.md']]);
  // The paste must be a single undo step that takes the reference along; redo brings both back.
  await userEvent.keyboard('{Control>}z{/Control}');
  expect([text(), conversation.draftReferences()]).toEqual(['Please: ', []]);
  await userEvent.keyboard('{Control>}y{/Control}');
  expect(chips()).toEqual(['@plan.md']);
  expect(conversation.draftReferences()).toHaveLength(1);
});

test('what could not be sent comes back in front of a word that is being composed', async () => {
  const { creation, field, text, conversation } = open();
  await userEvent.click(field);
  // Shift+Enter breaks the line and Enter sends. The field empties at once, although no session
  // exists yet.
  await userEvent.keyboard('First{Shift>}{Enter}{/Shift}line{Enter}');
  expect(text()).toBe('');
  await compose('に');
  await compose('にほ');
  // The failure arrives in the middle of a composition. The unsent text has to go in front of it,
  // parted by a blank line, without ending the composition.
  creation.reject(new Error('No agent.'));
  // The file is added during the composition too, yet its mention is expected in the text only
  // after the composed word has been committed.
  conversation.references.addEntries([plan]);
  await vi.waitFor(() => expect(text()).toBe('First\nline\n\nにほ'));
  await compose('にほん');
  // Commits the composition, with other characters than those composed last, as happens when a
  // candidate is picked.
  await (cdp() as unknown as { send(method: string, details: object): Promise<void> }).send(
    'Input.insertText',
    {
      text: '日本',
    },
  );
  await vi.waitFor(() => expect(text()).toBe('First\nline\n\n日本 @plan.md '));
  await userEvent.keyboard('now');
  expect(text()).toBe('First\nline\n\n日本 @plan.md now');
});

test('Enter completes a command, and a list that was sent away is there for the next one', async () => {
  const { creation, field, text } = open();
  const list = page.getByRole('listbox');
  const commands = ['compare', 'review'].map((name) => ({ name, description: '', argumentHint: '' }));
  // With no capabilities given, the composer does not add its own compaction command to the two
  // offered here.
  const offer = { models: [], modes: [], commands, capabilities: {} };
  creation.resolve({ session: {}, display: EMPTY_AGENT_DISPLAY, ...offer } as never);
  await userEvent.click(field);
  await userEvent.keyboard('/re');
  // Both names contain 're', but 'review' begins with it and is expected first, although 'compare'
  // was offered first.
  await expect.element(list).toHaveTextContent('/review /compare');
  await userEvent.keyboard('{Escape}');
  await expect.element(list).not.toBeInTheDocument();
  // The same text is typed again after clearing the field: Escape must dismiss the list for the
  // former entry, not for good.
  await userEvent.keyboard('{Control>}a{/Control}{Delete}/re');
  await expect.element(list).toBeVisible();
  // Had Enter sent the message, the field would be empty; instead the name is completed with a
  // space for its argument.
  await userEvent.keyboard('{Enter}');
  expect(text()).toBe('/review ');
});
