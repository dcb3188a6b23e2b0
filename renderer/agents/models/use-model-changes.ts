import { useEffect, useEffectEvent } from 'react';
import { findObstacle, type ModelConnectionSnapshot } from '#shared/agents/models/model-connections.ts';
import type { ModelConnectionsClient } from './use-model-connections.ts';

/** Tells when the user has other models than a moment ago. Null: nobody wants to know. */
export function useModelChanges(client: ModelConnectionsClient | null, onChange: () => void): void {
  const tell = useEffectEvent(onChange);
  useEffect(() => {
    if (!client) return;
    let known: string | null = null;
    const look = (snapshot: ModelConnectionSnapshot) => {
      const models = listModels(snapshot);
      const isOther = known !== null && known !== models;
      known = models;
      if (isOther) tell();
    };
    void client.read().then((first) => first.ok && known === null && look(first.value));
    return client.subscribe(look);
  }, [client]);
}

function listModels({ connections }: ModelConnectionSnapshot): string {
  const usable = connections.flatMap((connection) =>
    connection.models
      .filter((model) => findObstacle(connection, model) === null)
      .map(({ id }) => `${connection.id}/${id}`),
  );
  return usable.join('\n');
}
