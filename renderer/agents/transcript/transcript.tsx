import { ArrowDown } from 'lucide-react';
import {
  memo,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
  type ReactNode,
  type Ref,
  type RefObject,
} from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import type { AgentDisplay, AgentPrompt } from '#shared/agents/contract/display.ts';
import { Button } from '#ui/kit/controls/button.tsx';
import { hasMotion } from '#ui/kit/has-motion.ts';
import { AgentEmptyState } from './agent-empty-state.tsx';
import { HistoryNotice } from './history-notice.tsx';
import { PlanSteps } from './plan-steps.tsx';
import { RenderFallback } from './render-fallback.tsx';
import { RunStatus } from './run-status.tsx';
import { ToolGroup } from './tool-group.tsx';
import { TranscriptPart } from './transcript-part.tsx';
import { buildTranscriptRows, findFollowedPlan, type TranscriptRow } from './transcript-rows.ts';
import './transcript.css';

interface TranscriptProps {
  readonly display: AgentDisplay;
  readonly sent?: AgentPrompt | null;
  /** What is out of sight keeps its place, and is not drawn anew. */
  readonly isHidden?: boolean;
  readonly agentName: string;
  readonly iconKey?: string | null;
  /** Stands behind the last answer. */
  readonly endSlot?: ReactNode;
}

/** All that was said and done. It follows its end until somebody looks at what came before. */
export const Transcript = memo(VisibleTranscript, (_, { isHidden = false }) => isHidden);

function VisibleTranscript({
  display,
  sent = null,
  agentName,
  iconKey = null,
  endSlot,
}: TranscriptProps): ReactNode {
  const { t } = useLocalization();
  const rows = buildTranscriptRows(display, sent);
  const { area, content, isAtEnd, goToEnd } = useFollowedEnd();
  const ownId = rows.findLast((row) => row.kind === 'part' && row.part.kind === 'user')?.id;
  const [seenCount, setSeenCount] = useState(rows.length);
  if (isAtEnd && seenCount !== rows.length) setSeenCount(rows.length);
  const unread = rows.length - seenCount;
  const isOpened = useRef(false);
  const showOwn = useEffectEvent(() => {
    if (isOpened.current) goToEnd();
    isOpened.current = true;
  });
  // oxlint-disable-next-line react/exhaustive-effect-dependencies -- whoever has sent something looks for it
  useLayoutEffect(() => showOwn(), [ownId]);
  const { isCut, historyGap, turn } = display;
  const plan = findFollowedPlan(display);
  const isRunning = display.runningTurnId !== null;
  const isSending =
    sent !== null ||
    display.parts.some((part) => part.kind === 'user' && part.deliveryStatus === 'dispatching');
  return (
    <div className="agent-transcript-frame">
      <div
        ref={area}
        className="agent-transcript"
        role="log"
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- keys scroll it
        tabIndex={0}
        aria-label={t('agent.transcript.conversation')}
        data-mv-scrollbar="panel"
      >
        <div ref={content} className="agent-transcript-content">
          <HistoryNotice isCut={isCut} historyGap={historyGap} />
          {rows.length === 0 && !isCut && historyGap === null && (
            <AgentEmptyState runtimeIconKey={iconKey} runtimeLabel={agentName} />
          )}
          {rows.map((row, index) => (
            <Row
              key={row.id}
              row={row}
              isLast={index === rows.length - 1}
              isWorking={isRunning}
              opened={isOpened}
            />
          ))}
          {plan && <PlanSteps steps={plan.steps ?? []} />}
          <RunStatus display={display} agentName={agentName} isSending={isSending} />
          {endSlot}
        </div>
      </div>
      <p className="mv-visually-hidden" role="status">
        {turn?.outcome &&
          t(turn.recovery ? 'agent.recovery.degraded.title' : `agent.turn.status.${turn.outcome}`)}
      </p>
      {!isAtEnd && (
        <Button
          className="agent-transcript-latest"
          leadingIcon={<ArrowDown size={14} strokeWidth={1.75} aria-hidden />}
          onClick={goToEnd}
        >
          {t('agent.transcript.jumpLatest', { count: Math.max(0, unread) })}
        </Button>
      )}
    </div>
  );
}

interface RowProps {
  readonly row: TranscriptRow;
  /** When it comes: then it is seen at once. */
  readonly isLast: boolean;
  readonly isWorking: boolean;
  /** False while all that was said before is drawn. */
  readonly opened: RefObject<boolean>;
}

const FADE = { duration: 140, easing: 'cubic-bezier(.2, .75, .25, 1)' };

/** The browser skips what is out of sight, and remembers how high it was. */
const Row = memo(({ row, isLast, isWorking, opened }: RowProps): ReactNode => {
  const { t } = useLocalization();
  const [isDrawn, setDrawn] = useState(isLast);
  const place = useRef<HTMLDivElement>(null);
  const fadeIn = useEffectEvent(() => {
    const isNews = row.kind === 'tools' || (row.part.kind !== 'user' && row.part.kind !== 'turn-end');
    if (opened.current && isWorking && isNews && hasMotion())
      place.current!.animate({ opacity: [0, 1] }, FADE);
  });
  useLayoutEffect(() => fadeIn(), []);
  // Before the browser looks at it for the first time: it tells that only once.
  useLayoutEffect(() => {
    const element = place.current!;
    const draw = (event: Event): void => {
      if (!(event as ContentVisibilityAutoStateChangeEvent).skipped) setDrawn(true);
    };
    element.addEventListener('contentvisibilityautostatechange', draw);
    return () => element.removeEventListener('contentvisibilityautostatechange', draw);
  }, []);
  return (
    <div
      ref={place}
      className="agent-transcript-row"
      data-kind={row.kind === 'tools' ? 'tools' : row.part.kind}
      style={{
        containIntrinsicBlockSize: `auto ${row.height}px`,
        minBlockSize: isDrawn ? undefined : row.height,
      }}
    >
      {isDrawn && (
        <RenderFallback fallback={<p className="agent-transcript-notice">{t('agent.problem.undrawable')}</p>}>
          {row.kind === 'tools' ? (
            <ToolGroup activities={row.activities} />
          ) : (
            <TranscriptPart part={row.part} />
          )}
        </RenderFallback>
      )}
    </div>
  );
}, isSameRow);

function isSameRow({ row: one }: RowProps, { row: other }: RowProps): boolean {
  if (one.kind === 'part') return other.kind === 'part' && one.part === other.part;
  return (
    other.kind === 'tools' &&
    one.activities.length === other.activities.length &&
    one.activities.every((activity, index) => activity === other.activities[index])
  );
}

const END_PX = 4;
/** From a key or a press on the scrollbar to its effect. */
const HAND_MS = 1_000;

/** Such as the output of a command, which takes the wheel for itself. */
function isInScrolledBox(target: EventTarget | null, outer: HTMLElement): boolean {
  for (let box = target instanceof Element ? target : null; box && box !== outer; box = box.parentElement) {
    if (box.scrollHeight > box.clientHeight && getComputedStyle(box).overflowY !== 'visible') return true;
  }
  return false;
}

/** Keeps the end in sight while it grows, unless somebody has scrolled up. */
function useFollowedEnd(): {
  readonly area: Ref<HTMLDivElement>;
  readonly content: Ref<HTMLDivElement>;
  readonly isAtEnd: boolean;
  readonly goToEnd: () => void;
} {
  const area = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const [isAtEnd, setAtEnd] = useState(true);
  const follows = useRef(true);

  function goToEnd(): void {
    follows.current = true;
    setAtEnd(true);
    area.current!.scrollTop = area.current!.scrollHeight;
  }

  useLayoutEffect(() => {
    const element = area.current!;
    let lastTop = element.scrollTop;
    /** Without a size it loses its place. */
    let isAway = false;
    /** It also moves up by itself, where the text above has become shorter. */
    let handledAt = Number.NEGATIVE_INFINITY;
    const listeners = new AbortController();
    const listen = { signal: listeners.signal, passive: true };
    for (const name of ['keydown', 'pointerdown', 'touchmove']) {
      element.addEventListener(name, () => void (handledAt = performance.now()), listen);
    }
    // What grows meanwhile is farther away than where the key leads.
    element.addEventListener('keydown', ({ key }) => key === 'End' && follow(true), listen);
    const follow = (next: boolean) => {
      follows.current = next;
      setAtEnd(next);
    };
    // Whoever turns the wheel up wants to stay there, however near the end that is.
    element.addEventListener(
      'wheel',
      ({ deltaY, target }) => {
        if (deltaY < 0 && element.scrollTop > 0 && !isInScrolledBox(target, element)) follow(false);
      },
      listen,
    );
    element.addEventListener(
      'scroll',
      () => {
        if (isAway) return;
        const { scrollTop, clientHeight, scrollHeight } = element;
        const isEnd = scrollTop + clientHeight >= scrollHeight - END_PX;
        const isByHand = performance.now() - handledAt < HAND_MS;
        if (isEnd && scrollTop > lastTop) follow(true);
        else if (isByHand && !isEnd && scrollTop < lastTop - END_PX) follow(false);
        lastTop = scrollTop;
      },
      listen,
    );
    const observer = new ResizeObserver(() => {
      const wasAway = isAway;
      isAway = element.clientHeight === 0;
      if (isAway) return;
      if (follows.current) element.scrollTop = element.scrollHeight;
      else if (wasAway) element.scrollTop = lastTop;
    });
    observer.observe(content.current!);
    observer.observe(element);
    element.scrollTop = element.scrollHeight;
    return () => {
      listeners.abort();
      observer.disconnect();
    };
  }, []);
  return { area, content, isAtEnd, goToEnd };
}
