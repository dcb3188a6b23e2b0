/*
 * Shows a right sidebar with an agent conversation and, split off beneath it, a terminal, both
 * served by fixture tools instead of a main process. The tools and the store are made once per
 * mount; an effect then hands over the conversation's content and lays out the two items. The
 * colour mode is state of this component and reaches the rest through `HarnessScreen`.
 */
import { useEffect, useState, type ReactNode } from 'react';
import { EMPTY_AGENT_DISPLAY } from '#shared/agents/contract/display.ts';
import type { ColorMode } from '#shared/appearance/sub-theme-first-paint.ts';
import { AuxiliaryWorkbench } from '#ui/auxiliary-workbench/auxiliary-workbench.tsx';
import { RightSidebarPanel } from '../window/right-sidebar/right-sidebar-panel.tsx';
import { createFixtureTools } from './fixture-tools.ts';
import { useFixtureWorkbench } from './fixture-workbench.tsx';
import { readChoice } from './harness-options.ts';
import { HarnessScreen } from './harness-screen.tsx';

const ANSWER = {
  kind: 'assistant',
  id: 'answer',
  turnId: null,
  itemId: null,
  text: 'A response uses the application’s text and surface roles.',
  streaming: false,
} as const;

/** A conversation above a terminal. A press on the button that nobody sees turns light into dark, and back. */
export function AuxiliaryAppearanceSmokeHarness(): ReactNode {
  // The `theme` option of the address decides the first mode; anything but `light` or `dark` there
  // gives light.
  const [mode, setMode] = useState<ColorMode>(() => readChoice('theme', ['light', 'dark'], 'light'));
  const [tools] = useState(() => createFixtureTools({ agents: ['codex', 'cursor'] }));
  const store = useFixtureWorkbench(tools);
  useEffect(() => {
    // The tools keep this display, so a conversation that connects later still gets it in its
    // first snapshot.
    tools.showConversation({ ...EMPTY_AGENT_DISPLAY, parts: [ANSWER] });
    store.create('agent-chat', 'codex');
    const itemId = store.create('terminal', 'shell')!;
    // Read after both items exist, because the split needs the id of a group that is already
    // there.
    const targetGroupId = store.getSnapshot().topology.activeGroupId!;
    const place = { edge: 'bottom', newGroupId: 'terminals', splitId: 'split' } as const;
    store.dispatch({ type: 'split-item', itemId, targetGroupId, ...place });
  }, [tools, store]);
  return (
    <HarnessScreen className="auxiliary-appearance-smoke" mode={mode}>
      <button
        type="button"
        hidden
        data-smoke-toggle-theme="true"
        onClick={() => setMode(mode === 'light' ? 'dark' : 'light')}
      >
        Other theme
      </button>
      <RightSidebarPanel open width={480}>
        <div className="desktop-right-sidebar-tool">
          <AuxiliaryWorkbench store={store} isOpen />
        </div>
      </RightSidebarPanel>
    </HarnessScreen>
  );
}
