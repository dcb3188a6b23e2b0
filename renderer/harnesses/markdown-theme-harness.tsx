/*
 * Renders one Markdown document under a theme held in local state, so that a press on the hidden
 * button switches the screen to another theme while the document stays open. The `font` option
 * decides whether the content font is left to the default preferences or set explicitly to the
 * system sans font.
 */
import { useState, type ReactNode } from 'react';
import { DEFAULT_TYPOGRAPHY_PREFERENCES } from '#ui/appearance/typography/typography-preferences.ts';
import { FixtureWorkspace } from './fixture-workspace.tsx';
import { readChoice } from './harness-options.ts';
import { HarnessScreen } from './harness-screen.tsx';

const NAME = 'markdown-theme-inheritance-smoke.md';
/**
 * Both links point to `#interaction-target`, the heading that closes the document; 28 spacer lines
 * keep it well below them.
 */
const TEXT = [
  '# Newspaper inheritance',
  '',
  '主题字体必须穿过真实的文档宿主，到达 [Markdown 编辑器](#interaction-target)。',
  '',
  '> Supporting quote with [`linked code`](#interaction-target).',
  '',
  ...Array.from({ length: 28 }, (_, index) => `Cursor verification spacer ${index + 1}.`),
  '',
  '## Interaction target',
].join('\n');
const FILES = new Map([[NAME, TEXT]]);

/** A document, whose theme changes with a press on the button that nobody sees. */
export function MarkdownThemeInheritanceSmokeHarness(): ReactNode {
  const [subThemeId, setSubThemeId] = useState('default.neutral');
  const hasSystemFont = readChoice('font', ['theme', 'system'], 'theme') === 'system';
  // Spread in only for `system`; otherwise the spread gets `false`, which adds no properties.
  const contentFont = { mode: 'explicit', fontId: 'system-sans' } as const;
  return (
    <HarnessScreen
      subThemeId={subThemeId}
      typography={{ ...DEFAULT_TYPOGRAPHY_PREFERENCES, ...(hasSystemFont && { contentFont }) }}
    >
      <button
        type="button"
        hidden
        data-smoke-select-newspaper="true"
        onClick={() => setSubThemeId('default.newspaper')}
      >
        Newspaper
      </button>
      <FixtureWorkspace
        id="markdown-theme-inheritance-smoke"
        type="markdown"
        files={FILES}
        openFile={NAME}
        explorerWidth={220}
        size={[1120, 620]}
      />
    </HarnessScreen>
  );
}
