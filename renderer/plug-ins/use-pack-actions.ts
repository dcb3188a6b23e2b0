/*
 * Installs and removes packs on behalf of a component, and words the outcome for the user. Both
 * actions pass through `run`, which marks what is busy, drops the previous feedback, waits for the
 * port and then keeps the outcome. That state belongs to the component that calls the hook, so two
 * components do not see each other's progress. `describePluginsFeedback` is separate from the
 * hook, and a caller may show other words instead.
 */
import { useState } from 'react';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { explainFailure } from '#localization/explain-failure.ts';
import type { MessageFormatter } from '#localization/message-formatter.ts';
import { failureOf, type Failure } from '#shared/coded-error.ts';
import { installedViewerPacks, type ViewerPackPort } from './viewer-packs.ts';

export type PluginsFeedback =
  | {
      readonly code: 'installed';
      readonly name: string;
      readonly version: string;
      /** The version that was there until now. */
      readonly previous: string | null;
    }
  | { readonly code: 'removed'; readonly name: string }
  | { readonly code: 'operation-failed'; readonly failure: Failure };

export interface PackActions {
  /** The pack that is being removed, or "install"; null while nothing runs. */
  readonly busy: string | null;
  /** How the last one has ended; null after one that the user has called off. */
  readonly feedback: PluginsFeedback | null;
  readonly install: () => void;
  readonly remove: (pluginId: string, name: string) => void;
}

/** Installs and removes packs. The main process shows the dialogs for both, and tells all windows what has changed. */
export function usePackActions(packs: ViewerPackPort): PackActions {
  const [busy, setBusy] = useState<string | null>(null);
  const [feedback, setFeedback] = useState<PluginsFeedback | null>(null);

  // A rejected action becomes an "operation-failed" outcome here, so `busy` is cleared after
  // failures as well and the promise can be dropped with `void`. `busy` holds the plugin ID during
  // a removal, which lets a list mark the one row concerned.
  async function run(name: string, act: () => Promise<PluginsFeedback | null>): Promise<void> {
    setBusy(name);
    setFeedback(null);
    const outcome = await act().catch((error: unknown) => ({
      code: 'operation-failed' as const,
      failure: failureOf(error),
    }));
    setFeedback(outcome);
    setBusy(null);
  }

  return {
    busy,
    feedback,
    install: () =>
      void run('install', async () => {
        const answer = await packs.installLocal();
        if (answer.canceled) return null;
        const { pluginId, version, previous } = answer;
        // The list is told of changes separately from this answer, so it may not hold the new pack
        // yet; the plugin ID then stands in for its label.
        const contributions = installedViewerPacks?.getState()?.contributions ?? [];
        const name = contributions.find((pack) => pack.pluginId === pluginId)?.label ?? pluginId;
        return { code: 'installed', name, version, previous };
      }),
    remove: (pluginId, name) =>
      void run(pluginId, async () => {
        // An answer without `ok` is not treated as a failure: it leaves no feedback, just like a
        // canceled installation.
        const { ok } = await packs.uninstall({ pluginId });
        return ok ? { code: 'removed', name } : null;
      }),
  };
}

export function describePluginsFeedback(feedback: PluginsFeedback, t: MessageFormatter): string {
  switch (feedback.code) {
    case 'installed': {
      const { version, previous } = feedback;
      // Isolated, so that a name written from right to left does not reorder the text around it.
      const name = bidiIsolate(feedback.name);
      // Installing 1.2 over 1.2 reads like a first installation; 1.2 over 1.1 names both versions.
      return previous === null || previous === version
        ? t('plugins.feedback.installed', { name, version })
        : t('plugins.feedback.replaced', { name, version, previous });
    }
    case 'removed':
      return t('plugins.feedback.removed', { name: bidiIsolate(feedback.name) });
    case 'operation-failed':
      return explainFailure(feedback.failure, t);
  }
}
