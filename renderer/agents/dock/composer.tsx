/*
 * Joins a prompt editor that lives outside React to the store of a conversation. Typing goes from
 * the editor through `setDraft` into the store, and a subscription shows store changes in the
 * editor directly, without waiting for a render. Around it React draws the command list, the
 * pictures, the menu for adding files and the button that sends or stops. The editor is created in
 * a layout effect and rebuilt when the conversation changes, while its callbacks read the values
 * of the latest render.
 */
import { ArrowUp, CornerDownRight, FileText, Folder, Paperclip, Plus, Square } from 'lucide-react';
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { IconButton } from '#ui/kit/controls/button.tsx';
import { PulseGridLoader } from '#ui/kit/controls/loading-indicator.tsx';
import { AnchoredMenu } from '#ui/kit/overlays/anchored-menu.tsx';
import { DesktopMenuItem, DesktopMenuSeparator } from '#ui/kit/overlays/desktop-menu.tsx';
import type { AgentConversation, ConversationState } from '../conversation/agent-conversation.ts';
import { COMPACT } from '../conversation/own-commands.ts';
import { describeReference } from '../references/describe-reference.ts';
import { isPicture, type DraftReference } from '../references/prompt-draft.ts';
import { pastedFiles } from '../references/use-reference-drop.ts';
import { ComposerChoices } from './composer-choices.tsx';
import { CommandList, useCommandList } from './composer-commands.tsx';
import { createPromptEditor, type PromptEditor } from './composer-editor.ts';
import type { MentionChip } from './composer-mentions.ts';
import { ComposerPictures } from './composer-pictures.tsx';
import './composer.css';

interface ComposerProps {
  readonly conversation: AgentConversation;
  readonly state: ConversationState;
  readonly agentName: string;
  readonly isFocused: boolean;
  /** Another number brings them back from elsewhere. */
  readonly focusRequest?: number;
  /** What can be done with the whole conversation. */
  readonly menu?: ReactNode;
}

/** Where the user writes to the agent, and puts the files that it should read. */
export function Composer({
  conversation,
  state,
  agentName,
  isFocused,
  focusRequest,
  menu,
}: ComposerProps): ReactNode {
  const { t } = useLocalization();
  const { snapshot, draft } = state;
  const { references } = conversation;
  const host = useRef<HTMLDivElement>(null);
  // Null during the first render, since the layout effect below fills it; handlers therefore read
  // it when they run.
  const editor = useRef<PromptEditor | null>(null);
  const label = t('agent.composer.message', { agent: agentName });
  const files = conversation.draftReferences();
  // References that are still resolving count in neither number. Two ready and one failed announce
  // the partial message with 2 and 1; with none failed the plain count is read out, and with none
  // ready either, nothing.
  const countOf = (status: DraftReference['status']) => files.filter((file) => file.status === status).length;
  const [count, failed] = [countOf('ready'), countOf('error')];
  const compaction = { name: COMPACT, description: t('agent.header.compactContext') };
  // The composer's own compaction command comes before the agent's, and is offered only when the
  // agent has that capability.
  const offered = [...(snapshot?.capabilities.compaction ? [compaction] : []), ...(snapshot?.commands ?? [])];
  const commands = useCommandList(offered, draft.text, (text) => editor.current?.replaceAll(text));

  // An effect event, like the callbacks after it: the editor outlives many renders, and this lets
  // it reach the current translations and references without being created anew.
  const describe = useEffectEvent((reference: DraftReference): MentionChip => {
    const { id, displayName: name } = reference;
    const lines = describeReference(reference, t);
    // A workspace entry is titled by its path, which tells apart files of the same name in
    // different folders.
    const place = reference.kind === 'workspace-entry' ? reference.relativePath : name;
    return {
      title: [place, ...lines].join('\n'),
      errorLabel: lines.join(' '),
      removeLabel: t('agent.reference.remove', { name }),
      retryLabel: t('agent.reference.retry', { name }),
      onRetry: references.canRetry(id) ? () => references.retry(id) : null,
    };
  });
  // Both promises are dropped on purpose, as the editor expects no result.
  const send = useEffectEvent(
    (when: 'in-turn' | 'now') => void (when === 'now' ? conversation.steer() : conversation.send()),
  );
  const takeListKey = useEffectEvent((key: string) => commands.takeKey(key));
  const paste = useEffectEvent((clipboard: DataTransfer) => {
    // What the agent is capable of has a say in which clipboard files are taken; before a snapshot
    // exists this is undefined.
    const pasted = pastedFiles(clipboard, snapshot?.capabilities);
    // False leaves the paste to the editor, which inserts the text; true says that the files have
    // been taken.
    if (pasted.length === 0) return false; // files whose mention was cut out may come back with it
    references.addFiles(pasted);
    return true;
  });

  // A layout effect, so that the editor is in place before the browser paints and before the focus
  // effect below runs.
  useLayoutEffect(() => {
    const created = createPromptEditor({
      parent: host.current!,
      draft: conversation.getState().draft,
      describe: (reference) => describe(reference),
      onChange: conversation.setDraft,
      onSend: (when) => send(when),
      onListKey: (key) => takeListKey(key),
      onPaste: (clipboard) => paste(clipboard),
    });
    editor.current = created;
    // Not with the next drawing: the editor must never get back what is older than its own text.
    const follow = () => {
      // Reads the store itself, because the `state` of a render may lag behind what was just
      // typed. Each reference of the draft is swapped for its checked counterpart with the same
      // id, or kept as it is when there is none; the order stays that of the draft.
      const { draft: next } = conversation.getState();
      const checked = conversation.draftReferences();
      created.show(
        next,
        next.references.map((reference) => checked.find(({ id }) => id === reference.id) ?? reference),
      );
    };
    // Run once by hand, since subscribing reports later changes and not the present state.
    follow();
    const stop = conversation.subscribe(follow);
    // The subscription ends first, so no store change can reach an editor that has been destroyed.
    return () => {
      stop();
      created.destroy();
    };
  }, [conversation]);
  // Has to stand after the effect that creates the editor: effects run in order, and on mount the
  // ref would otherwise still be null.
  useLayoutEffect(() => editor.current?.setLabel(label), [label]);
  // Runs when `isFocused` or `focusRequest` changes. A request going from 1 to 2 focuses the field
  // again even though `isFocused` stayed true; while it is false, a new number does nothing.
  const takeKeys = useEffectEvent(() => {
    if (isFocused) editor.current?.focus();
  });
  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- these are when
  useEffect(() => takeKeys(), [isFocused, focusRequest]);

  return (
    <form
      className="agent-composer"
      onSubmit={(event) => {
        // Keeps the browser from submitting the form itself, which would navigate away from the
        // page.
        event.preventDefault();
        void conversation.send();
      }}
    >
      <CommandList {...commands} />
      <ComposerPictures
        pictures={files.filter(isPicture)}
        previewUrl={references.previewUrl}
        onRemove={(id) => {
          // The pressed button disappears with its picture, so the focus is moved to the editor
          // instead of being lost.
          references.remove(id);
          editor.current?.focus();
        }}
      />
      <div ref={host} />
      <div className="agent-composer-controls">
        <AddFiles references={references} onAdded={() => editor.current?.focus()} />
        <ComposerChoices conversation={conversation} state={state} onChosen={() => editor.current?.focus()} />
        <span role="status" className="mv-visually-hidden">
          {failed > 0
            ? t('agent.reference.batchPartial', { count, failed })
            : count > 0 && t('agent.reference.count', { count })}
        </span>
        <span />
        {menu}
        <PrimaryAction {...{ conversation, state, agentName }} isDisabled={!conversation.canSend()} />
      </div>
    </form>
  );
}

interface AddFilesProps {
  readonly references: AgentConversation['references'];
  readonly onAdded: () => void;
}

/** A file of the project is itself what the agent reads and changes; of others it gets a copy. */
function AddFiles({ references, onAdded }: AddFilesProps): ReactNode {
  const { t } = useLocalization();
  const button = useRef<HTMLButtonElement>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const [isOpen, setOpen] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const label = t('agent.reference.addFromComputer');
  // Returns the click handler for one kind of entry. The menu closes and an earlier failure notice
  // is cleared before the picker opens.
  const pick = (entryType: 'file' | 'directory') => () => {
    setOpen(false);
    setFailed(false);
    // Failure is the second argument of `then`, so an error thrown by `onAdded` is not shown as a
    // failed pick.
    references.pick(entryType).then(onAdded, () => setFailed(true));
  };
  return (
    <>
      <IconButton
        ref={button}
        label={label}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        icon={<Plus size={14} strokeWidth={1.75} aria-hidden />}
        onClick={() => setOpen(!isOpen)}
      />
      {hasFailed && <small role="alert">{t('agent.reference.failed')}</small>}
      <AnchoredMenu open={isOpen} anchorRef={button} ariaLabel={label} onDismiss={() => setOpen(false)}>
        <DesktopMenuItem
          icon={<FileText size={15} strokeWidth={1.75} />}
          label={t('agent.composer.projectFiles')}
          onClick={pick('file')}
        />
        <DesktopMenuItem
          icon={<Folder size={15} strokeWidth={1.75} />}
          label={t('agent.composer.projectFolder')}
          onClick={pick('directory')}
        />
        <DesktopMenuSeparator />
        <DesktopMenuItem
          icon={<Paperclip size={15} strokeWidth={1.75} />}
          label={t('agent.composer.otherFiles')}
          onClick={() => {
            setOpen(false);
            // The hidden input cannot be clicked by the user; this opens the browser's file
            // chooser on its behalf.
            chooser.current?.click();
          }}
        />
      </AnchoredMenu>
      <input
        ref={chooser}
        type="file"
        multiple
        hidden
        onChange={({ currentTarget }) => {
          // The files are copied into an array before the next line resets the input, which
          // empties its own list.
          references.addFiles([...(currentTarget.files ?? [])]);
          currentTarget.value = ''; // the same file may be chosen again
          onAdded();
        }}
      />
    </>
  );
}

interface PrimaryActionProps extends Omit<ComposerProps, 'isFocused' | 'focusRequest' | 'menu'> {
  readonly isDisabled: boolean;
}

/** What was pressed last cannot be meant for what has just taken its place. */
const REST_MS = 500;

/** Sends, or stops the agent while it works; Enter sends then too. */
function PrimaryAction({ conversation, state, agentName, isDisabled }: PrimaryActionProps): ReactNode {
  const { t } = useLocalization();
  // Outside the open phase there is no turn to stop, so the button sends, even if the snapshot
  // still names a running turn.
  const turnId = state.phase === 'open' ? (state.snapshot?.display.runningTurnId ?? null) : null;
  // Holds the id of the turn and not a mere flag: when turn b follows the stopped turn a, the ids
  // differ and the button offers to stop again without a reset.
  const [stopped, setStopped] = useState<string | null>(null);
  // A ref, because noting the time must not cause another render. It is set whenever the turn id
  // changes, also from one turn directly to the next.
  const changedAt = useRef(0);
  const isWorking = turnId !== null;
  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- this is when the button comes to mean something else
  useLayoutEffect(() => void (changedAt.current = performance.now()), [turnId]);
  if (!isWorking) {
    return (
      <IconButton
        type="submit"
        label={t('agent.composer.send')}
        disabled={isDisabled}
        icon={<ArrowUp size={14} strokeWidth={1.75} aria-hidden />}
      />
    );
  }
  const isStopping = stopped === turnId;
  // Steering is offered beside the stop button when the agent supports it and the draft can be
  // sent.
  const isTold = state.snapshot?.capabilities.steer && conversation.canSend();
  return (
    <>
      {isTold && (
        <IconButton
          label={t('agent.composer.steer', { agent: agentName })}
          icon={<CornerDownRight size={14} strokeWidth={1.75} aria-hidden />}
          onClick={() => void conversation.steer()}
        />
      )}
      <IconButton
        className="is-stop"
        label={t(isStopping ? 'agent.composer.stopping' : 'agent.composer.stop', { agent: agentName })}
        aria-busy={isStopping}
        disabled={isStopping}
        icon={
          isStopping ? (
            <PulseGridLoader size="xs" ariaHidden />
          ) : (
            <Square size={13} strokeWidth={1.75} aria-hidden />
          )
        }
        onClick={() => {
          // Guards against a press meant for the send button that stood here. If the turn began at
          // 1000 ms, a press at 1300 is ignored and one at 1500 counts.
          if (performance.now() - changedAt.current < REST_MS) return;
          setStopped(turnId);
          // The button is already disabled while the answer is awaited; a falsy answer enables it
          // again so that the user can retry.
          void conversation.stop().then((isHeard) => isHeard || setStopped(null));
        }}
      />
    </>
  );
}
