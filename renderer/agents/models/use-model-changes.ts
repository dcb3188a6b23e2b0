/*
 * Follows the announced snapshots and reports the offered models when their names or order differ
 * from the last report.
 */
import { useEffect, useEffectEvent } from 'react';
import type { AgentModel } from '#shared/agents/contract/runtime.ts';
import type { ModelConnectionSnapshot } from '#shared/agents/models/model-connections.ts';
import { offeredModels } from '#shared/agents/models/offered-models.ts';
import type { ModelConnectionsClient } from './use-model-connections.ts';

/** Tells which models the user has, and whether they were others a moment ago. Null: nobody wants to know. */
export function useModelChanges(
  client: ModelConnectionsClient | null,
  onModels: (models: readonly AgentModel[], areOther: boolean) => void,
): void {
  // Calls the latest callback without subscribing again when it changes.
  const tell = useEffectEvent(onModels);
  useEffect(() => {
    if (!client) return;
    let known: string | null = null;
    const look = (snapshot: ModelConnectionSnapshot) => {
      const models = offeredModels(snapshot);
      const before = known;
      known = models.map(({ model }) => model).join('\n');
      // The first look always reports, even an empty list, because '' is not null.
      if (known !== before) tell(models, before !== null);
    };
    // Dropped if an announcement came first, being possibly older.
    void client.read().then((first) => first.ok && known === null && look(first.value));
    return client.subscribe(look);
  }, [client]);
}
