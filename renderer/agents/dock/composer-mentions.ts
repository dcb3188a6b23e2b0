/*
 * Keeps track of which stretches of a prompt stand for files and draws a chip over each. A state
 * field holds the mentions, the files and the chips together and brings them up to date with each
 * transaction: mentions move with the text, fall away when their words change, and are found again
 * in text that was cut and put back. Undo restores lost ones through inverted effects. The text
 * itself stays the source of what a chip says, so whoever writes a name must add the mention in
 * the same transaction.
 */
import { invertedEffects } from '@codemirror/commands';
import {
  StateEffect,
  StateField,
  type ChangeDesc,
  type Extension,
  type Text,
  type Transaction,
} from '@codemirror/state';
import { Decoration, EditorView, WidgetType, type DecorationSet } from '@codemirror/view';
import { agentReferenceMentionText } from '#shared/agents/contract/reference-identity.ts';
import type { AgentPromptReferenceMention } from '#shared/agents/contract/references.ts';
import { findWayOfBroughtText } from '#ui/viewers/text/brought-text.ts';
import type { DraftReference } from '../references/prompt-draft.ts';

/*
 * Files in the words of a prompt. The text holds what they are called; over it lies a chip, which is deleted, selected
 * and brought back as one.
 */

export type Mentions = readonly AgentPromptReferenceMention[];

/** What a chip says, and what it offers when its file cannot be sent. */
export interface MentionChip {
  readonly title: string;
  readonly errorLabel: string;
  readonly removeLabel: string;
  readonly retryLabel: string;
  /**
   * With null the chip has no button for trying again, only the one that removes it.
   */
  readonly onRetry: (() => void) | null;
}

/** Takes the place of all others. */
export const setMentions = StateEffect.define<Mentions>();
/**
 * When history or another change shifts the text, the effect's positions are moved along;
 * undefined drops the effect if nothing of the mention remains.
 */
export const addMention = StateEffect.define<AgentPromptReferenceMention>({
  map: (mention, changes) => mapMention(mention, changes) ?? undefined,
});
/** The files as they are now. */
export const setReferences = StateEffect.define<readonly DraftReference[]>();

interface Mentioned {
  readonly mentions: Mentions;
  readonly references: readonly DraftReference[];
  readonly chips: DecorationSet;
}

export type MentionField = StateField<Mentioned>;

export function createMentionField(describe: (reference: DraftReference) => MentionChip): MentionField {
  const field: MentionField = StateField.define<Mentioned>({
    create: () => ({ mentions: [], references: [], chips: Decoration.none }),
    update(value, transaction) {
      const { newDoc, effects, docChanged } = transaction;
      // Text first, effects second: the positions in the effects already count in the new
      // document.
      let mentions = docChanged ? mapMentions(value.mentions, transaction) : value.mentions;
      let { references } = value;
      // Searched only after the old mentions were moved, so that a file which still has its
      // mention is not found a second time.
      if (docChanged) mentions = [...mentions, ...findBrought(transaction, references, mentions)];
      for (const effect of effects) {
        if (effect.is(setMentions)) mentions = effect.value;
        if (effect.is(addMention)) mentions = [...mentions, effect.value];
        if (effect.is(setReferences)) references = effect.value;
      }
      // Handing back the same object tells the editor's listener, which compares by identity, that
      // nothing has changed.
      if (mentions === value.mentions && references === value.references) return value;
      // Decoration.set expects its ranges in order, and added mentions come at the end of the
      // list.
      mentions = mentions.toSorted((one, other) => one.start - other.start);
      return { mentions, references, chips: drawChips(mentions, references, newDoc, describe) };
    },
    provide: (self): Extension => [
      EditorView.decorations.from(self, ({ chips }) => chips),
      EditorView.atomicRanges.of((view) => view.state.field(self).chips),
      invertedEffects.of((transaction) => {
        // The mentions that this change destroys are noted for the undo. Their positions are those
        // of the text before the change, which is just the text that undoing brings back.
        const kept = new Set(mapMentions(transaction.startState.field(self).mentions, transaction).map(idOf));
        return transaction.startState
          .field(self)
          .mentions.filter((mention) => !kept.has(idOf(mention)))
          .map((mention) => addMention.of(mention));
      }),
    ],
  });
  return field;
}

function idOf({ referenceId }: AgentPromptReferenceMention): string {
  return referenceId;
}

/** A mention whose words have changed is none any longer. */
function mapMentions(mentions: Mentions, { changes, startState, newDoc }: Transaction): Mentions {
  return mentions.flatMap((mention) => {
    const mapped = mapMention(mention, changes);
    const words = startState.doc.sliceString(mention.start, mention.end);
    return mapped && newDoc.sliceString(mapped.start, mapped.end) === words ? [mapped] : [];
  });
}

/** Who cuts words out, or drags them away, takes their files along to where the words come again. */
function findBrought(
  transaction: Transaction,
  references: readonly DraftReference[],
  known: Mentions,
): Mentions {
  if (!findWayOfBroughtText(transaction)) return [];
  // Files without a mention at the moment are the only candidates, so copying a name whose chip is
  // still there makes no second chip.
  const missing = references
    .filter(({ id }) => known.every(({ referenceId }) => referenceId !== id))
    .map((reference) => ({ referenceId: reference.id, name: agentReferenceMentionText(reference) }))
    .toSorted((one, other) => other.name.length - one.name.length); // "@plan" begins like "@plan.md"
  const found: AgentPromptReferenceMention[] = [];
  transaction.changes.iterChanges((_from, _to, from, _end, inserted) => {
    // A working copy: positions in it are relative to the inserted piece, hence the from that is
    // added below.
    let text = inserted.toString();
    for (const { referenceId, name } of missing) {
      // Not in an address of mail, nor where a longer path goes on. Some languages put no space around it.
      const at = text.search(new RegExp(`(?<!\\w)${RegExp.escape(name)}(?![\\w/-]|\\.\\w)`));
      // One mention for each file, even if its name was brought in several times.
      if (at < 0 || found.some((mention) => mention.referenceId === referenceId)) continue;
      const end = at + name.length;
      found.push({ referenceId, start: from + at, end: from + end });
      // Blanked at equal length, so that later finds keep their right positions.
      text = text.slice(0, at) + ' '.repeat(name.length) + text.slice(end); // it stands for no other file
    }
  });
  return found;
}

/** Null when none of its words are left. */
function mapMention(
  { referenceId, start: from, end: to }: AgentPromptReferenceMention,
  changes: ChangeDesc,
): AgentPromptReferenceMention | null {
  // Letters typed at either edge stay outside. For a mention from 4 to 9, two letters put in at 4
  // move it to 6 and 11, while letters put in at 9 leave it as it is.
  const [start, end] = [changes.mapPos(from, 1), changes.mapPos(to, -1)];
  return end > start ? { referenceId, start, end } : null;
}

function drawChips(
  mentions: Mentions,
  references: readonly DraftReference[],
  text: Text,
  describe: (reference: DraftReference) => MentionChip,
): DecorationSet {
  return Decoration.set(
    mentions.flatMap(({ referenceId, start, end }) => {
      const reference = references.find(({ id }) => id === referenceId);
      // A mention without a known file gets no chip but is kept, and one that reaches past the
      // text is not drawn, as its range would be out of bounds.
      if (!reference || end > text.length) return [];
      const widget = new MentionWidget(reference, text.sliceString(start, end), describe(reference));
      return [Decoration.replace({ widget }).range(start, end)];
    }),
  );
}

class MentionWidget extends WidgetType {
  readonly reference: DraftReference;
  readonly label: string;
  readonly chip: MentionChip;

  constructor(reference: DraftReference, label: string, chip: MentionChip) {
    super();
    this.reference = reference;
    this.label = label;
    this.chip = chip;
  }

  /**
   * When this holds, CodeMirror may keep the element that is there. Whatever else should redraw a
   * chip has to be compared here.
   */
  override eq({ reference, label, chip }: MentionWidget): boolean {
    return (
      reference.id === this.reference.id &&
      reference.status === this.reference.status &&
      label === this.label &&
      chip.title === this.chip.title
    );
  }

  override toDOM(view: EditorView): HTMLElement {
    const { id, kind, status } = this.reference;
    const { title, errorLabel, retryLabel, removeLabel, onRetry } = this.chip;
    const chip = document.createElement('span');
    chip.className = `desktop-agent-prompt-mention is-${status}`;
    chip.title = title;
    Object.assign(chip.dataset, {
      atomic: 'true',
      referenceId: id,
      referenceKind: kind,
      referenceStatus: status,
    });
    // The chip shows the very words it covers, and remove() relies on that when it takes the
    // label's length.
    chip.append(this.label);
    if (status === 'error') {
      const error = document.createElement('span');
      error.className = 'mv-visually-hidden';
      error.textContent = errorLabel;
      chip.append(error);
      if (onRetry) chip.append(createButton('↻', retryLabel, onRetry));
      chip.append(createButton('×', removeLabel, () => this.remove(view, chip)));
    }
    return chip;
  }

  remove(view: EditorView, chip: HTMLElement): void {
    const { doc } = view.state;
    // Asked at the time of the click, as the text before the chip may have grown since it was
    // drawn.
    const from = view.posAtDOM(chip);
    const end = from + this.label.length;
    const isApart = from === 0 || doc.sliceString(from - 1, from) === ' ';
    const to = isApart && doc.sliceString(end, end + 1) === ' ' ? end + 1 : end; // no two blanks are left
    view.dispatch({ changes: { from, to }, userEvent: 'delete' });
  }

  /**
   * Events on the buttons are kept from the editor; elsewhere on the chip it handles them as
   * usual, for instance to select it.
   */
  override ignoreEvent(event: Event): boolean {
    return event.target instanceof Element && event.target.closest('button') !== null;
  }
}

function createButton(sign: string, label: string, onClick: () => void): HTMLButtonElement {
  const button = document.createElement('button');
  button.type = 'button';
  button.textContent = sign;
  button.title = label;
  button.ariaLabel = label;
  button.addEventListener('mousedown', (event) => event.preventDefault()); // caret and focus stay where they are
  button.addEventListener('click', onClick);
  return button;
}

/** What the text calls a file when it is not its name any longer: the main process has found it elsewhere. */
export function renamedMentions(mentions: Mentions, references: readonly DraftReference[], text: Text) {
  return mentions.flatMap((mention) => {
    const reference = references.find(({ id }) => id === mention.referenceId);
    const name = reference ? agentReferenceMentionText(reference) : null;
    // A mention whose file is no longer in the list counts as unchanged, since there is no name to
    // give it.
    const isSame = name === null || text.sliceString(mention.start, mention.end) === name;
    return isSame ? [] : [{ mention, name }];
  });
}
