/*
 * Draws a single entry of a conversation by its kind. `TranscriptPart` handles answers, problems,
 * given answers and the ends of turns itself, and leaves prompts to `UserMessage`. That one splits
 * the references of a prompt in two: those mentioned in the text are marked there by
 * `markMentions`, the others are listed above it by `SentFile`. What an entry can do, and the
 * pictures it shows, come from `ConversationContext`.
 */
import { CircleAlert, Clock, FileText, Folder, ImageIcon, Pencil } from 'lucide-react';
import { use, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentPart, AgentPrompt } from '#shared/agents/contract/display.ts';
import { classifyAgentAttachment } from '#shared/agents/contract/reference-input.ts';
import type {
  AgentPromptReferenceMention,
  AgentReferenceDisplay,
} from '#shared/agents/contract/references.ts';
import { IconButton } from '#ui/kit/controls/button.tsx';
import { problemText } from '../failure-text.ts';
import { ActivityDetail } from './activity-detail.tsx';
import { AgentMarkdown } from './agent-markdown.tsx';
import { ConversationContext } from './conversation-context.ts';

/** One thing that was said, or that the system has to say about it. */
export function TranscriptPart({ part }: { readonly part: AgentPart }): ReactNode {
  const { t } = useLocalization();
  const { agentName } = use(ConversationContext);
  switch (part.kind) {
    case 'user':
      return <UserMessage part={part} />;
    case 'assistant':
      return (
        <article aria-label={agentName}>
          <AgentMarkdown text={part.text} streaming={part.streaming} />
          {part.truncated && <p className="agent-transcript-notice">{t('agent.message.partial')}</p>}
        </article>
      );
    // Only a compaction of the context should arrive here as a tool, because `buildTranscriptRows`
    // gathers the other tools into rows of their own. It also drops compactions that neither run
    // nor are completed, so two wordings are enough.
    case 'tool':
      return (
        <p className="agent-transcript-break">
          {t(`agent.activity.context${part.status === 'running' ? 'Compacting' : 'Compacted'}`)}
        </p>
      );
    case 'warning':
    case 'error':
      return (
        <details className="agent-problem" data-kind={part.kind}>
          <summary>
            <CircleAlert size={14} strokeWidth={1.75} aria-hidden />
            <span dir="auto" title={part.label}>
              {problemText(part, t, agentName)}
            </span>
          </summary>
          <ActivityDetail activity={part} />
        </details>
      );
    case 'answered':
      return (
        <dl className="agent-answered">
          {part.answers.map(({ question, answer }) => (
            <div key={question}>
              <dt dir="auto">{question}</dt>
              <dd dir="auto">{answer}</dd>
            </div>
          ))}
        </dl>
      );
    case 'turn-end': {
      const { outcome } = part;
      // This outcome has its text under another key than the rest.
      const isDegraded = outcome === 'degraded';
      return (
        <p className="agent-transcript-notice">
          {t(isDegraded ? 'agent.recovery.degraded.title' : `agent.turn.status.${outcome}`)}
        </p>
      );
    }
    // Commands, file changes, reasoning and plans are drawn by the tool rows instead.
    default:
      return null;
  }
}

function UserMessage({ part }: { readonly part: AgentPrompt }): ReactNode {
  const { t } = useLocalization();
  const { askAgain, takeBack } = use(ConversationContext);
  const { deliveryStatus, references = [], promptMentions = [] } = part;
  // A reference that the text mentions is not listed a second time beside it.
  const isMentioned = (id: string) => promptMentions.some(({ referenceId }) => referenceId === id);
  const beside = references.filter(({ id }) => !isMentioned(id));
  const isWaiting = deliveryStatus === 'queued';
  // A waiting prompt can be taken back. One that belongs to no turn offers nothing, and any other
  // can be asked again, unless the context has null for that too. Null leaves the button out.
  const rewrite = isWaiting ? takeBack : part.turnId === null ? null : askAgain;
  const isLost = deliveryStatus === 'rejected' || deliveryStatus === 'cancelled';
  return (
    <article
      className="agent-message-user"
      aria-label={t('agent.message.you')}
      data-delivery={deliveryStatus}
    >
      {rewrite && (
        <IconButton
          label={t(isWaiting ? 'agent.message.takeBack' : 'agent.message.askAgain')}
          icon={<Pencil size={14} strokeWidth={1.75} aria-hidden />}
          onClick={() => rewrite(part)}
        />
      )}
      {isWaiting && (
        <small>
          <Clock size={13} strokeWidth={1.75} aria-hidden />
          {t('agent.status.queued')}
        </small>
      )}
      {isLost && <small>{t('agent.status.notSent')}</small>}
      {deliveryStatus === 'outcome-unknown' && <small>{t('agent.status.deliveryUnknown')}</small>}
      <div>
        {beside.length > 0 && (
          <ul>
            {beside.map((reference) => (
              <SentFile key={reference.id} reference={reference} />
            ))}
          </ul>
        )}
        <p dir="auto">{markMentions(part)}</p>
      </div>
    </article>
  );
}

function SentFile({ reference }: { readonly reference: AgentReferenceDisplay }): ReactNode {
  // The name stands in for a missing path, which works because it is bound earlier in the same
  // pattern.
  const { id, kind, displayName: name, relativePath = name, mime } = reference;
  const url = use(ConversationContext).pictureUrl(id);
  // Without a picture to show, the reference becomes an icon with its name.
  if (url !== null) {
    return (
      <li title={relativePath}>
        <img src={url} alt={name} />
      </li>
    );
  }
  const isPicture = classifyAgentAttachment({ mime, name }) === 'image';
  // The directory is tested first, so a folder whose name looks like that of a picture still gets
  // the folder icon.
  const Sign = kind === 'workspace-directory' ? Folder : isPicture ? ImageIcon : FileText;
  return (
    <li title={relativePath}>
      <Sign size={13} strokeWidth={1.75} aria-hidden />
      <bdi>{name}</bdi>
    </li>
  );
}

/**
 * Cuts the text at its mentions and wraps each in a mark. In "see a.ts now" a mention from 4 to 8
 * gives "see ", the marked "a.ts" and " now".
 */
function markMentions({ text, promptMentions: mentions = [], references = [] }: AgentPrompt): ReactNode {
  const placeOf = ({ referenceId }: AgentPromptReferenceMention) => {
    // A mention whose reference is not found gets no title, but is marked all the same.
    const { displayName, relativePath = displayName } = references.find(({ id }) => id === referenceId) ?? {};
    return relativePath;
  };
  const marked: ReactNode[] = [];
  let end = 0;
  // The walk needs them in order of their start; `toSorted` makes a copy and leaves the prompt as
  // it is.
  for (const mention of mentions.toSorted((one, other) => one.start - other.start)) {
    // `end` is where the last mark stopped. After a mark from 4 to 8, a mention that starts at 6
    // is skipped, since its letters would appear twice; so is one that reaches past the text.
    // Skipped mentions stay plain text.
    if (mention.start < end || mention.end > text.length) continue;
    marked.push(text.slice(end, mention.start));
    marked.push(
      <mark key={mention.start} title={placeOf(mention)}>
        {text.slice(mention.start, mention.end)}
      </mark>,
    );
    // The parentheses are needed, as a statement that begins with a brace would be read as a
    // block.
    ({ end } = mention);
  }
  // What follows the last mark, or the whole text when nothing was marked.
  return [...marked, text.slice(end)];
}
