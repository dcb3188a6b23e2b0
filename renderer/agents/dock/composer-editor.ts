/*
 * Builds the CodeMirror editor for a prompt and keeps it in step with a draft that is held
 * outside. What is typed goes out through onChange; a changed draft comes in through show(), whose
 * own transactions carry isTakenOver so that they are not reported back. Files that are new to the
 * editor are written as mentions at the caret without that mark, so the owner of the draft hears
 * of them. Keys are offered to the list over the editor before they do anything else. destroy()
 * has to be called at the end, as it also ends a subscription on the document.
 */
import { defaultKeymap, history, historyKeymap, insertNewline } from '@codemirror/commands';
import { Annotation, Compartment, EditorState, Prec, type Extension } from '@codemirror/state';
import { dropCursor, EditorView, keymap, placeholder } from '@codemirror/view';
import { agentReferenceMentionText } from '#shared/agents/contract/reference-identity.ts';
import type { AgentPromptReferenceMention } from '#shared/agents/contract/references.ts';
import { subscribeTypographyChanges } from '#ui/appearance/typography-changes.ts';
import { hasFileReferenceDataTransferSource } from '#ui/explorer/tree/explorer-reference-drag.ts';
import { keptWords } from '#ui/viewers/text/kept-words.ts';
import { menuPlace } from '#ui/viewers/text/menu-place.ts';
import { isPicture, type DraftReference, type PromptDraft } from '../references/prompt-draft.ts';
import {
  addMention,
  createMentionField,
  renamedMentions,
  setMentions,
  setReferences,
  type MentionChip,
  type Mentions,
} from './composer-mentions.ts';

interface PromptEditorOptions {
  readonly parent: HTMLElement;
  readonly draft: PromptDraft;
  readonly describe: (reference: DraftReference) => MentionChip;
  /**
   * Called for edits made here, including mentions the editor writes itself, but not for what
   * show() takes over from the draft.
   */
  readonly onChange: (text: string, mentions: Mentions) => void;
  /** "now": also while the agent is at work. */
  readonly onSend: (when: 'in-turn' | 'now') => void;
  /** Whether a list over the editor has taken the key. */
  readonly onListKey: (key: string) => boolean;
  /** Whether there were files in it that go along. */
  readonly onPaste: (clipboard: DataTransfer) => boolean;
}

/** Where a prompt is written. What it holds belongs to the conversation, which is told of every letter at once. */
export interface PromptEditor {
  /** Takes over what is new; what the user is writing stays, with its place. */
  show(draft: PromptDraft, references: readonly DraftReference[]): void;
  /** An edit like any other, which can be undone. */
  replaceAll(text: string): void;
  setLabel(label: string): void;
  focus(): void;
  destroy(): void;
}

/** Not written by the user: the conversation knows it already. */
const isTakenOver = Annotation.define<boolean>();

export function createPromptEditor(options: PromptEditorOptions): PromptEditor {
  const { parent, draft, describe, onChange, onSend, onListKey, onPaste } = options;
  const mentioned = createMentionField(describe);
  const label = new Compartment();
  let labelling: Extension = [];
  /** Files that have had their mention; one that was deleted does not come back by itself. */
  const seen = new Set(draft.references.map(({ id }) => id));
  // True from the start to the end of a drag that began in this editor, which tells moved words
  // from files that are dropped in.
  let isOwnDrag = false;
  /** Waits for the end of a composition, which a change at the caret would break. */
  let awaited: readonly DraftReference[] | null = null;

  // The key goes on to the ordinary bindings, such as moving the caret, when the list does not
  // want it.
  const listKey = (key: string) => ({ key, run: () => onListKey(key) });
  const extensions: Extension = [
    mentioned,
    history(),
    EditorView.lineWrapping,
    EditorState.tabSize.of(2),
    dropCursor(),
    keptWords,
    menuPlace,
    label.of([]),
    Prec.highest(
      keymap.of([
        ...['ArrowUp', 'ArrowDown', 'Tab', 'Escape'].map(listKey),
        {
          key: 'Enter',
          run(view) {
            // During a composition Enter confirms the composed word and must not send. The default
            // binding for Enter is filtered out further down, so the key that is let through here
            // does not break the line either.
            if (view.composing) return false;
            if (!onListKey('Enter')) onSend('in-turn');
            return true;
          },
          shift: insertNewline,
        },
        {
          key: 'Mod-Enter',
          run(view) {
            // The key counts as handled even when nothing is sent, or a default binding for it
            // could change the text.
            if (!view.composing) onSend('now');
            return true;
          },
        },
        { key: 'Mod-u', run: () => true, preventDefault: true }, // the last words would go, for good if somebody types on
      ]),
    ),
    keymap.of([...defaultKeymap.filter(({ key }) => key !== 'Enter'), ...historyKeymap]),
    EditorView.editorAttributes.of({ class: 'agent-prompt-editor' }),
    EditorView.domEventHandlers({
      dragstart: () => void (isOwnDrag = true),
      dragend: () => void (isOwnDrag = false),
      drop(event, view) {
        const { dataTransfer, clientX: x, clientY } = event;
        const y = Math.max(clientY, view.documentTop + 1); // above the first line is still on it
        // Words are left to CodeMirror, which returning false does, and kept from the elements
        // around the editor. A drop of files is the other way round: it goes on upwards, and the
        // editor inserts nothing.
        if (isOwnDrag || !dataTransfer || !hasFileReferenceDataTransferSource(dataTransfer)) {
          event.stopPropagation(); // words are moved, or put where they are dropped
          return false;
        }
        // The caret goes to the place of the drop because mention() writes there later. With
        // false, posAtCoords gives the nearest position instead of null for a point beside the
        // text.
        view.dispatch({ selection: { anchor: view.posAtCoords({ x, y }, false) } });
        view.focus();
        return true;
      },
      paste: ({ clipboardData }) => clipboardData !== null && onPaste(clipboardData),
      // The delay lets the editor finish with the event first. While view.composing still holds,
      // mention() would only put the files back to wait.
      compositionend: () => void setTimeout(mentionAwaited),
    }),
    EditorView.updateListener.of(({ state, startState, transactions }) => {
      const { mentions } = state.field(mentioned);
      if (transactions.some((transaction) => transaction.annotation(isTakenOver))) return;
      // Comparing by identity is enough: the field hands back its old value when neither mentions
      // nor references have changed.
      if (state.doc === startState.doc && mentions === startState.field(mentioned).mentions) return;
      onChange(state.doc.toString(), mentions);
    }),
  ];

  const createState = (doc: string) =>
    EditorState.create({ doc, extensions, selection: { anchor: doc.length } });
  const view = new EditorView({ state: createState(draft.text), parent });
  view.scrollDOM.dataset['mvScrollbar'] = 'panel';
  // The field starts out empty, so the draft's files and mentions are brought in here. Both go in
  // one transaction, because a chip is drawn only for a mention whose file is known.
  view.dispatch({
    effects: [setReferences.of(draft.references), setMentions.of(draft.mentions)],
    annotations: isTakenOver.of(true),
  });
  const endTypography = subscribeTypographyChanges(document, () => view.requestMeasure());

  function show(next: PromptDraft, references: readonly DraftReference[]): void {
    const { doc } = view.state;
    const { mentions, references: known } = view.state.field(mentioned);
    const text = doc.toString();
    const annotations = isTakenOver.of(true);
    if (next.text === '' && text !== '') {
      // It was sent: undoing must not bring it back.
      view.setState(createState(''));
      // The fresh state has an empty compartment, so placeholder and label must be put in again.
      view.dispatch({ effects: label.reconfigure(labelling), annotations });
    } else if (next.text !== text || !isSameMentions(next.mentions, mentions)) {
      // If only the mentions differ, this is an empty change at 0, and the effect alone does the
      // work.
      const changes = findChange(text, next.text);
      // Whoever has written nothing yet goes on behind it.
      const selection = text === '' && { selection: { anchor: next.text.length } };
      view.dispatch({ changes, ...selection, effects: setMentions.of(next.mentions), annotations });
    }
    // After a prompt was sent the field is new and knows no files, so they are set again even if
    // the list is the same.
    if (!isSameReferences(references, known) || next.text === '')
      view.dispatch({ effects: setReferences.of(references), annotations });
    const added = references.filter(({ id }) => !seen.has(id));
    // Pictures are marked as seen too, although the line below writes no mention for them.
    for (const { id } of added) seen.add(id);
    renameMentions(references);
    mention(added.filter((reference) => !isPicture(reference)));
  }

  function renameMentions(references: readonly DraftReference[]): void {
    for (;;) {
      // One at a time, and asked anew after each, since a longer or shorter name shifts the
      // mentions behind it. The loop ends because a renamed mention then reads like its file.
      const [renamed] = renamedMentions(view.state.field(mentioned).mentions, references, view.state.doc);
      if (!renamed) return;
      const { start, end, referenceId } = renamed.mention;
      const { name } = renamed;
      // The old mention falls away as its words change, so a new one is added, with positions that
      // count in the text after the change. One from 4 to 9 whose new name has six letters then
      // runs from 4 to 10.
      view.dispatch({
        changes: { from: start, to: end, insert: name },
        effects: addMention.of({ referenceId, start, end: start + name.length }),
      });
    }
  }

  /** Writes them at the caret, apart from the words around them. */
  function mention(references: readonly DraftReference[]): void {
    const { mentions } = view.state.field(mentioned);
    // A file that is already mentioned, perhaps brought in by an undo or a paste, does not get a
    // second mention.
    const added = references.filter(({ id }) => mentions.every(({ referenceId }) => referenceId !== id));
    if (added.length === 0) return;
    if (view.composing) {
      awaited = [...(awaited ?? []), ...added];
      return;
    }
    const { from, to } = view.state.selection.main;
    const { doc } = view.state;
    // At the very start of the text the slice is empty, so no blank is put in front.
    let insert = /\S/.test(doc.sliceString(Math.max(0, from - 1), from)) ? ' ' : '';
    const effects = added.map((reference, index) => {
      // With the caret at 5 behind a letter and names of five and three letters, the first runs
      // from 6 to 11 and the second from 12 to 15. If no blank follows, one is added, and the
      // caret ends at 16.
      const start = from + insert.length + (index > 0 ? 1 : 0);
      const name = agentReferenceMentionText(reference);
      insert += index > 0 ? ` ${name}` : name;
      return addMention.of({ referenceId: reference.id, start, end: start + name.length });
    });
    if (!/^\s/.test(doc.sliceString(to, to + 1))) insert += ' ';
    view.dispatch({
      changes: { from, to, insert },
      selection: { anchor: from + insert.length },
      effects,
      scrollIntoView: true,
    });
  }

  function mentionAwaited(): void {
    const references = awaited;
    // Emptied before the call, since mention() fills it again if another composition has begun by
    // then.
    awaited = null;
    if (references) mention(references);
  }

  return Object.freeze({
    show,
    // Carries no isTakenOver, so the new text is reported through onChange like something typed.
    replaceAll(text: string) {
      view.dispatch({
        changes: { from: 0, to: view.state.doc.length, insert: text },
        selection: { anchor: text.length },
        userEvent: 'input.complete',
      });
      view.focus();
    },
    setLabel(text: string) {
      // Kept outside the editor's state, because show() throws that state away once a prompt was
      // sent.
      labelling = [
        placeholder(text),
        EditorView.contentAttributes.of({
          'aria-label': text,
          'data-mv-selection-renderer': 'native',
          dir: 'auto',
        }),
      ];
      view.dispatch({ effects: label.reconfigure(labelling), annotations: isTakenOver.of(true) });
    },
    focus: () => view.focus(),
    destroy() {
      endTypography();
      view.destroy();
    },
  });
}

function isSameMentions(one: Mentions, other: Mentions): boolean {
  const textOf = ({ referenceId, start, end }: AgentPromptReferenceMention) =>
    `${referenceId} ${start} ${end}`;
  return one === other || one.map(textOf).join() === other.map(textOf).join();
}

function isSameReferences(one: readonly DraftReference[], other: readonly DraftReference[]): boolean {
  // Order counts, and of each file only id and status. The lengths are compared first, so there is
  // a partner at every index.
  return (
    one.length === other.length &&
    one.every(({ id, status }, index) => id === other[index]!.id && status === other[index]!.status)
  );
}

/** The part that differs: caret and composition stay where they are when it lies elsewhere. */
function findChange(old: string, next: string) {
  const shorter = Math.min(old.length, next.length);
  let end = 0;
  // From "a b" to "a x b" the last two letters agree, then the first one, which leaves " x" to be
  // inserted at 1.
  while (end < shorter && old.at(-1 - end) === next.at(-1 - end)) end += 1;
  let start = 0;
  // Stops short of the common end, so that no letter is counted on both sides: "aa" to "aaa"
  // inserts one "a" at 0.
  while (start < shorter - end && old[start] === next[start]) start += 1;
  return { from: start, to: old.length - end, insert: next.slice(start, next.length - end) };
}
