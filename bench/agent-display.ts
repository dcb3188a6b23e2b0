/*
 * Measures whether a small change to a live agent conversation stays cheap when the conversation
 * is long. A display takes events and hands patches to its subscriber, which applies them to a
 * second copy, as a page would. A word is compared with writing or reading the whole conversation
 * as JSON, and a tool call in a long turn with the same call in a short one.
 */
import { eventsOfTurn } from '#local-api/agents/agent-events/agent-event.ts';
import { createLiveDisplay } from '#local-api/agents/transcript/live-display.ts';
import type { AgentDisplay } from '#shared/agents/contract/display.ts';
import { applyAgentDisplayPatch, type AgentDisplayPatch } from '#shared/agents/contract/display-patch.ts';
import { median, type Figure } from './parts/figure.ts';

const TURNS = 180;
/**
 * 49 characters 640 times make 31,360, and 180 such answers about 5.6 million characters of
 * conversation.
 */
const ANSWER = 'The ground is thin and chalky, as the notes say. '.repeat(640);
const ROUNDS = 200;
const MOST_IN_HOST = 0.1;
const MOST_IN_PAGE = 0.25;
const MOST_IN_LONG_TURN = 6;

/** What one more word, or one more call of a tool, costs in a conversation that is as long as it can be. */
export function measure(): readonly Figure[] {
  return [...measureWord(), measureTool()];
}

function measureTool(): Figure {
  const [few, many] = [10, 1_900].map((count) => {
    const display = createLiveDisplay();
    let page = display.get();
    // The patch is applied in the subscriber, so whatever is delivered while apply runs counts
    // towards the same time as the call itself.
    display.subscribe(({ patch }) => (page = applyAgentDisplayPatch(page, patch)));
    const event = eventsOfTurn('now');
    display.apply(event('turn.started', { text: 'Go on' }));
    // Both events of a call carry one id, so the second reports the end of the call that the first
    // began.
    const run = (index: number) => {
      const call = { kind: 'command', label: 'Look around', command: 'ls -la' } as const;
      display.apply(event('activity.updated', { ...call, status: 'running' }, `call-${index}`));
      const done = { ...call, status: 'completed', output: 'notes.md\n'.repeat(20) } as const;
      display.apply(event('activity.updated', done, `call-${index}`));
    };
    for (let index = 0; index < count; index += 1) run(index);
    // The index goes on from count, so measured calls get ids of their own. The turn grows
    // meanwhile: from 10 to 210 calls, or from 1,900 to 2,100.
    return median(Array.from({ length: ROUNDS }, (_, index) => time(() => run(count + index))));
  });
  return {
    name: 'A call of a tool in a turn of 1,900, in its process and in the page',
    unit: 'ms',
    value: many!,
    limit: { value: few!, of: 'the same in a turn of 10' },
    wanted: { text: `at most ${MOST_IN_LONG_TURN} times that`, reached: many! <= MOST_IN_LONG_TURN * few! },
  };
}

function measureWord(): readonly Figure[] {
  const display = createLiveDisplay();
  const history = Array.from({ length: TURNS }, (_, index) => {
    const event = eventsOfTurn(`turn-${index}`);
    return [
      event('turn.started', { text: 'Go on' }),
      event('assistant.completed', { text: ANSWER }),
      event('turn.completed', {}),
    ];
  });
  display.applyHistory(history.flat(), null);
  const event = eventsOfTurn('now');
  display.apply(event('turn.started', {}));
  // The snapshot is taken before subscribing, and the page is parsed from it. The first patch
  // therefore meets exactly the state it was made for, in a copy that shares no objects with the
  // display.
  const text = JSON.stringify(display.get());
  let page = JSON.parse(text) as AgentDisplay;
  const patches: AgentDisplayPatch[] = [];
  display.subscribe(({ patch }) => patches.push(patch));

  const times = Array.from({ length: ROUNDS }, () => {
    const inHost = time(() => display.apply(event('assistant.delta', { text: 'word ' })));
    const inPage = time(() => {
      // Emptying the queue leaves the next round with nothing but the patches of its own word.
      for (const patch of patches.splice(0)) page = applyAgentDisplayPatch(page, patch);
    });
    return [inHost, inPage] as const;
  });
  const writing = median(Array.from({ length: 9 }, () => time(() => JSON.stringify(page))));
  const reading = median(Array.from({ length: 9 }, () => time(() => JSON.parse(text))));
  const size = `${(text.length / 1e6).toFixed(1)} MB`;
  return [
    figure(
      `A word into a conversation of ${size}, in its process`,
      0,
      writing,
      MOST_IN_HOST,
      'written as JSON',
    ),
    figure('The same word in the page', 1, reading, MOST_IN_PAGE, 'read as JSON'),
  ];

  // The index picks the half of each pair: 0 for the process, 1 for the page. If reading
  // everything takes 20 ms, a factor of 0.25 allows a word 5 ms.
  function figure(name: string, index: 0 | 1, limit: number, most: number, how: string): Figure {
    const value = median(times.map((pair) => pair[index]));
    return {
      name,
      unit: 'ms',
      value,
      limit: { value: limit, of: `the whole conversation, ${how}` },
      wanted: { text: `at most ${most} times that`, reached: value <= most * limit },
    };
  }
}

/**
 * For synchronous work only: a promise that the work returns is not awaited.
 */
function time(work: () => unknown): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}
