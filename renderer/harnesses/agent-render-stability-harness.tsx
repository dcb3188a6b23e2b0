/*
 * Sends a real prompt through the chat once for each mix of look, width and length of history, and
 * fails if the message shifts or is hard to read. The component holds the current mix and renders
 * the workbench; the run changes that state, then drives the page through the DOM and the fixture
 * tools. Typing and Enter yield an id, and the conversations shown afterwards carry that id, so
 * that they speak of the same submission. Each stage is compared with the one before it, and the
 * contrast that comes back from each round goes into the result.
 */
import { useEffect, useState, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import {
  EMPTY_AGENT_DISPLAY,
  type AgentDisplay,
  type AgentPart,
  type AgentPrompt,
} from '#shared/agents/contract/display.ts';
import { AuxiliaryWorkbench } from '#ui/auxiliary-workbench/auxiliary-workbench.tsx';
import { collectErrors } from './collect-errors.ts';
import { waitForAnimationFrames, waitForSelector } from './document-surface-probe.ts';
import { createFixtureTools, type FixtureTools } from './fixture-tools.ts';
import { useFixtureWorkbench } from './fixture-workbench.tsx';
import { HarnessScreen } from './harness-screen.tsx';
import { useHarnessRun } from './use-harness-run.ts';

const LOOKS = {
  light: { mode: 'light' },
  dark: { mode: 'dark' },
  'windows-xp': { interfaceStyle: 'windows-xp' },
} as const;
type Theme = keyof typeof LOOKS;
const THEMES = Object.keys(LOOKS) as readonly Theme[];
/**
 * In pixels. With three looks and two histories this makes 3 × 3 × 2 = 18 rounds.
 */
const WIDTHS = [420, 560, 760];
/**
 * How many earlier answers stand above the prompt; with 0 it is the first thing in the transcript.
 */
const HISTORIES = [0, 30];
const MIN_CONTRAST = 4.5;
const TOLERANCE_PX = 1;

/** What happens to a prompt from the moment in which it is sent. */
const STAGES = ['preview', 'dispatching', 'accepted', 'completed'] as const;
type Stage = (typeof STAGES)[number];

interface Fixture {
  readonly theme: Theme;
  readonly width: number;
  readonly history: number;
}

/** A conversation, in which what was asked must stay where it is while the agent takes it. */
export function AgentRenderStabilitySmokeHarness(): ReactNode {
  const [fixture, setFixture] = useState<Fixture>({ theme: 'light', width: 420, history: 0 });
  const [agent] = useState(() => {
    // The tools are made once and keep the callback they were given, so that callback looks up
    // `hear` anew at each prompt. Every call of `nextPrompt` swaps in the resolver of a fresh
    // promise; until the first one, prompts go nowhere.
    let hear: (id: string) => void = () => {};
    const tools = createFixtureTools({ agents: ['codex'], onPrompt: ({ commandId }) => hear(commandId) });
    const nextPrompt = () => new Promise<string>((resolve) => void (hear = resolve));
    return { tools, nextPrompt };
  });
  const store = useFixtureWorkbench(agent.tools);
  useEffect(() => void store.create('agent-chat', 'codex'), [store]);
  useHarnessRun('AGENT_RENDER_STABILITY', async (isGone) => {
    const uncaught = collectErrors();
    const fixtures = THEMES.flatMap((theme) =>
      WIDTHS.flatMap((width) => HISTORIES.map((history): Fixture => ({ theme, width, history }))),
    );
    const contrasts: number[] = [];
    for (const next of fixtures) {
      if (isGone()) break;
      // Commits the new look and width before the round begins; an ordinary state update could
      // still be pending when the first measurements are taken.
      flushSync(() => setFixture(next));
      // A round that fails throws, so the remaining ones are skipped and no result is built below.
      contrasts.push(await followPrompt(agent, next));
    }
    const errors = uncaught.stop();
    return {
      passed: errors.length === 0,
      errors,
      steps: fixtures.length,
      leastContrast: Math.min(...contrasts),
    };
  });
  const { theme, width } = fixture;
  return (
    <HarnessScreen className="agent-harness" {...LOOKS[theme]}>
      <div style={{ display: 'flex', width, height: 640 }}>
        <AuxiliaryWorkbench store={store} isOpen />
      </div>
    </HarnessScreen>
  );
}

/** Answers how well the prompt can be read. */
async function followPrompt(
  { tools, nextPrompt }: { readonly tools: FixtureTools; readonly nextPrompt: () => Promise<string> },
  { theme, width, history }: Fixture,
): Promise<number> {
  const enter = (stage: Stage): string => {
    const phase = `${theme}/${width}/${history}/${stage}`;
    // Leaves the current phase on a global, where code outside this component can read how far the
    // run has come. The same string heads the error messages.
    Reflect.set(globalThis, '__MARROVEK_AGENT_RENDER_STABILITY_SMOKE_PROGRESS__', { phase });
    return phase;
  };
  tools.showConversation(converse(history));
  const field = await waitForSelector('.agent-prompt-editor .cm-content');
  await waitForAnimationFrames(2);
  // Must come before Enter is pressed: an id that arrives earlier would go to the previous
  // resolver, and the wait below would never end.
  const heard = nextPrompt();
  // `execCommand` writes into whatever has the focus, so the editor needs it first.
  field.focus();
  document.execCommand('insertText', false, 'Sow the beans.');
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
  const submissionId = await heard;
  let before = await measurePendingUserMessage(enter('preview'));
  // The baseline moves along with `before`, so the tolerance applies to each step and not to the
  // sum: 100, 100.8 and 101.6 pass, although the message has moved by 1.6 pixels.
  for (const stage of ['dispatching', 'accepted'] as const) {
    const phase = enter(stage);
    tools.showConversation(converse(history, { stage, submissionId }));
    const now = await measurePendingUserMessage(phase);
    if (Math.abs(now.y - before.y) > TOLERANCE_PX || Math.abs(now.height - before.height) > TOLERANCE_PX) {
      throw new Error(`${phase}: user message moved from ${before.y} to ${now.y}`);
    }
    before = now;
  }
  const phase = enter('completed');
  // Measures the paragraph within the row, or the row itself if it has none. This happens while
  // the accepted conversation is still on screen.
  const contrast = measureTextContrast(findUserMessage(phase).querySelector('p') ?? findUserMessage(phase));
  if (contrast < MIN_CONTRAST) throw new Error(`${phase}: contrast of the user message is ${contrast}`);
  tools.showConversation(converse(history, { stage: 'completed', submissionId }));
  await waitForAnimationFrames(2);
  return contrast;
}

function converse(
  history: number,
  sent?: { readonly stage: Exclude<Stage, 'preview'>; readonly submissionId: string },
): AgentDisplay {
  // The ids depend on the index alone, so the earlier answers keep their identity from stage to
  // stage and only the prompt and its turn change.
  const answers = Array.from({ length: history }, (_, index): AgentPart => ({
    kind: 'assistant',
    id: `assistant:${index}`,
    turnId: `turn:${index}`,
    itemId: null,
    text: `已有回复 ${index + 1}：检查消息布局与行高。`,
    streaming: false,
  }));
  if (!sent) return { ...EMPTY_AGENT_DISPLAY, parts: answers };
  const { stage, submissionId } = sent;
  // While dispatching, the prompt belongs to no turn and there is no turn at all. Once accepted,
  // both carry 'turn:next', which is also the running turn. When completed, the turn remains with
  // its outcome, but nothing is running.
  const isTaken = stage !== 'dispatching';
  const prompt: AgentPrompt = {
    kind: 'user',
    id: `user:${submissionId}`,
    submissionId,
    turnId: isTaken ? 'turn:next' : null,
    text: 'Sow the beans.',
    deliveryStatus: isTaken ? 'accepted' : 'dispatching',
  };
  const turn = { id: 'turn:next', workingSinceMs: Date.now(), waitingSinceMs: null };
  return {
    ...EMPTY_AGENT_DISPLAY,
    runningTurnId: stage === 'accepted' ? turn.id : null,
    turn: isTaken ? { ...turn, outcome: stage === 'completed' ? 'completed' : null } : null,
    parts: [...answers, prompt],
  };
}

/**
 * Takes the last user row in document order, and throws rather than returning null, so callers can
 * measure at once.
 */
function findUserMessage(phase: string): HTMLElement {
  const message = [...document.querySelectorAll<HTMLElement>('.agent-transcript-row[data-kind="user"]')].at(
    -1,
  );
  if (!message) throw new Error(`${phase}: user message disappeared`);
  return message;
}

async function measurePendingUserMessage(phase: string) {
  // Gives the layout a few frames to settle, so that the position isn't read halfway through an
  // update.
  await waitForAnimationFrames(4);
  const { y, height } = findUserMessage(phase).getBoundingClientRect();
  // From the preview until the agent has accepted the prompt, the status line has to be there;
  // this is checked at each of these three stages.
  if (!document.querySelector('.agent-run-status')) {
    throw new Error(`${phase}: in-flight submission lost its feedback line`);
  }
  return { y, height };
}

/** As the standard for accessible pages counts it: 1 for text that nobody sees, 21 for black on white. */
function measureTextContrast(element: HTMLElement): number {
  // A single pixel serves to turn any CSS colour into plain red, green and blue, and to blend
  // translucent ones over what was painted before.
  const canvas = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!;
  const draw = (color: string): number => {
    canvas.fillStyle = color;
    canvas.fillRect(0, 0, 1, 1);
    // Undoes the sRGB curve before the channels are weighted. A grey of 128 gives a share of 0.502
    // and a luminance of about 0.216; against white that is 1.05 / 0.266, about 3.9, and would
    // fail the minimum of 4.5.
    const [red, green, blue] = [...canvas.getImageData(0, 0, 1, 1).data].map((channel) => {
      const share = channel / 255;
      return share <= 0.040_45 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
    }) as [number, number, number];
    return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
  };
  // The base for the case in which no ancestor paints an opaque background.
  draw('white');
  const behind: Element[] = [];
  // Puts the outermost ancestor first, so the backgrounds are painted in the order in which they
  // lie on each other. The last luminance is then what really stands behind the text.
  for (let each: Element | null = element; each; each = each.parentElement) behind.unshift(each);
  const background = behind.map((each) => draw(getComputedStyle(each).backgroundColor)).at(-1)!;
  // Has to follow the backgrounds, since translucent text blends with the pixel they left.
  const text = draw(getComputedStyle(element).color);
  return (Math.max(text, background) + 0.05) / (Math.min(text, background) + 0.05);
}
