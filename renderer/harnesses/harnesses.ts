import type { ComponentType } from 'react';

/*
 * Test screens: `?harness=NAME` shows one in place of the application, made of its own components and sample data, in a
 * browser without a main process. They are in the page of `npx vite` and in the one that `e2e/harness-page.ts` builds, and
 * in no release.
 */

const HARNESSES: Readonly<Record<string, () => Promise<ComponentType>>> = {
  appearance: async () => (await import('./appearance-harness.tsx')).AppearanceVisualSmokeHarness,
  'auxiliary-appearance': async () =>
    (await import('./auxiliary-appearance-harness.tsx')).AuxiliaryAppearanceSmokeHarness,
  'markdown-theme': async () =>
    (await import('./markdown-theme-harness.tsx')).MarkdownThemeInheritanceSmokeHarness,
  'workspace-menu': async () =>
    (await import('./workspace-menu-harness.tsx')).WorkspaceMenuVisualSmokeHarness,
  'csv-performance': async () =>
    (await import('./csv-performance-harness.tsx')).CsvEditorPerformanceSmokeHarness,
  'markdown-line-geometry': async () =>
    (await import('./line-geometry-harness.tsx')).MarkdownLineGeometrySmokeHarness,
  'renderer-performance': async () =>
    (await import('./renderer-performance-harness.tsx')).RendererPerformanceSmokeHarness,
  'agent-tool-stability': async () =>
    (await import('./agent-tool-stability-harness.tsx')).AgentToolStabilitySmokeHarness,
  'agent-render-stability': async () =>
    (await import('./agent-render-stability-harness.tsx')).AgentRenderStabilitySmokeHarness,
  'terminal-launcher': async () =>
    (await import('./terminal-launcher-harness.tsx')).TerminalLauncherSmokeHarness,
  'terminal-split': async () => (await import('./terminal-split-harness.tsx')).TerminalSplitSmokeHarness,
};

/** The test screen that the page's address names; null for the application itself. */
export async function findHarness(): Promise<ComponentType | null> {
  const name = new URLSearchParams(location.search).get('harness');
  return name !== null && Object.hasOwn(HARNESSES, name) ? HARNESSES[name]!() : null;
}
