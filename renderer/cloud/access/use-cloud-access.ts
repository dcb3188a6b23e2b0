/*
 * Joins four separately asked answers about a project into one that is either whole or null. The
 * records are rebuilt only when one of their parts changes, so that users of the value can rely on
 * its identity between renders.
 */
import { useMemo } from 'react';
import { useStoreState } from '#ui/kit/hooks/use-store-state.ts';
import {
  getCloudProjectIdentity,
  listCloudConnectors,
  listCloudMcpEndpoints,
  listCloudScopes,
} from '../answers/cloud-questions.ts';
import { useCloud, useCloudAnswer, type AskedAnswer } from '../answers/cloud.ts';
import type { CloudAccessRecords } from './access-model.ts';

/** All ways into a project, as one answer: with half of them, one would offer what is there already. */
export function useCloudAccess(projectId: string): AskedAnswer<CloudAccessRecords> {
  const { apiBase } = useStoreState(useCloud().account);
  const scopes = useCloudAnswer(listCloudScopes(projectId));
  const connectors = useCloudAnswer(listCloudConnectors(projectId));
  const endpoints = useCloudAnswer(listCloudMcpEndpoints(projectId));
  const identity = useCloudAnswer(getCloudProjectIdentity(projectId));
  const all = [scopes, connectors, endpoints, identity];
  const value = useMemo(() => {
    // The identity is compared with null alone, so any other value counts as an answer.
    if (!scopes.value || !connectors.value || !endpoints.value || identity.value === null) return null;
    return {
      scopes: scopes.value,
      connectors: connectors.value,
      mcpEndpoints: endpoints.value,
      repositoryUrl: identity.value,
      apiBaseUrl: apiBase ?? '',
    };
  }, [scopes.value, connectors.value, endpoints.value, identity.value, apiBase]);
  // The joined answer is as old as its oldest part: times of 100, 80, 120 and 90 give 80. The
  // first failure in the order of `all` is the one reported, and one part still loading makes the
  // whole loading.
  return {
    value,
    failure: all.find(({ failure }) => failure)?.failure ?? null,
    loading: all.some(({ loading }) => loading),
    answeredAt: value && Math.min(...all.flatMap(({ answeredAt }) => answeredAt ?? [])),
    refresh: () => all.forEach(({ refresh }) => refresh()),
  };
}
