import { useLayoutEffect, useRef, type ReactNode } from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentPart, AgentProjection } from '#shared/agents/contract/display.ts';
import { AgentMarkdown } from './agent-markdown.tsx';
import './transcript.css';

interface TranscriptProps {
  readonly display: AgentProjection;
}

/** All that was said and done. It follows its end until somebody scrolls up. */
export function Transcript({ display }: TranscriptProps): ReactNode {
  const { t } = useLocalization();
  const area = useRef<HTMLDivElement>(null);
  const follows = useRef(true);
  useLayoutEffect(() => {
    const { current } = area;
    if (current && follows.current) current.scrollTop = current.scrollHeight;
  });
  const parts = new Map(display.parts.map((part) => [part.id, part]));
  return (
    <div
      ref={area}
      className="agent-transcript"
      role="log"
      aria-label={t('agent.transcript.conversation')}
      data-mv-scrollbar="panel"
      onScroll={({ currentTarget: { scrollTop, clientHeight, scrollHeight } }) => {
        follows.current = scrollTop + clientHeight >= scrollHeight - 4;
      }}
    >
      {display.rows.map(({ id, partId }) => {
        const part = parts.get(partId);
        return part && <TranscriptPart key={id} part={part} />;
      })}
    </div>
  );
}

function TranscriptPart({ part }: { readonly part: AgentPart }): ReactNode {
  const { t } = useLocalization();
  switch (part.kind) {
    case 'user':
      return (
        <div className="agent-message-user" data-delivery={part.deliveryStatus}>
          {part.deliveryStatus === 'queued' && <small>{t('agent.status.queued')}</small>}
          <p dir="auto">{part.text}</p>
        </div>
      );
    case 'assistant':
      return <AgentMarkdown text={part.text} streaming={part.streaming} />;
    case 'tool':
    case 'command':
    case 'file-change':
    case 'plan':
    case 'reasoning':
    case 'warning':
    case 'error':
      return (
        <details className="agent-activity" data-kind={part.kind} data-status={part.status}>
          <summary dir="auto">{part.label}</summary>
          {part.output !== '' && <pre dir="auto">{part.output}</pre>}
        </details>
      );
    default:
      return null;
  }
}
