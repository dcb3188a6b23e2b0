import type { ModelConnectionErrorCode } from '#shared/agents/models/connection-error.ts';
import type { ConnectionModel, ModelCatalogSnapshot } from '#shared/agents/models/model-connections.ts';
import type { ConnectionRecord } from './connection-store.ts';
import { modelEntry, type ModelList } from './drivers/model-driver.ts';

/** What a server has told of its models. */
export interface CatalogReading {
  /** The last one that came; those after it may have failed. */
  list: ModelList | null;
  observedAt: string | null;
  /** Of the last attempt. */
  errorCode: ModelConnectionErrorCode | null;
  running: Promise<void> | null;
}

const NOTHING_READ: CatalogReading = { list: null, observedAt: null, errorCode: null, running: null };

/** The models of a connection: what the server has told, together with what the user knows of them. */
export function projectModelCatalog(
  record: ConnectionRecord,
  reading: CatalogReading = NOTHING_READ,
): ModelCatalogSnapshot {
  const { list, observedAt, errorCode } = reading;
  return {
    connectionId: record.id,
    configGeneration: record.configGeneration,
    status: describeStatus(reading),
    endpoint: describeEndpoint(reading),
    authentication: describeAuthentication(record, reading),
    observedAt,
    complete: list?.complete ?? false,
    models: list ? projectModels(record, list.models) : [],
    errorCode,
  };
}

function projectModels(
  record: ConnectionRecord,
  listed: readonly ConnectionModel[],
): readonly ConnectionModel[] {
  const { manualModelId } = record;
  const isListed = manualModelId === null || listed.some(({ id }) => id === manualModelId);
  const manual = isListed ? null : modelEntry(manualModelId, { evidence: 'user:model-id' });
  return [...listed, ...(manual ? [manual] : [])].map((model) =>
    withVerification(record, withContextWindow(record, model)),
  );
}

function withContextWindow(
  { manualContextWindow }: ConnectionRecord,
  model: ConnectionModel,
): ConnectionModel {
  if (model.contextWindow !== null || manualContextWindow === null) return model;
  return {
    ...model,
    contextWindow: Math.min(manualContextWindow, model.maxContextWindow ?? manualContextWindow),
    evidence: `${model.evidence};user:context-budget`,
  };
}

function withVerification(
  { verifications, securityGeneration }: ConnectionRecord,
  model: ConnectionModel,
): ConnectionModel {
  const verification = verifications[model.id];
  if (verification?.securityGeneration !== securityGeneration) return model;
  return {
    ...model,
    capabilities: { ...model.capabilities, text: 'supported', tools: 'supported' },
    verifiedAt: verification.at,
    evidence: `${model.evidence};marrovek:tool-roundtrip`,
  };
}

function describeStatus({ list, errorCode, running }: CatalogReading): ModelCatalogSnapshot['status'] {
  if (running) return 'refreshing';
  if (errorCode) return list ? 'stale' : 'failed';
  return list ? 'ready' : 'unread';
}

function describeEndpoint({ list, errorCode }: CatalogReading): ModelCatalogSnapshot['endpoint'] {
  switch (errorCode) {
    case null:
      return list ? 'reachable' : 'unknown';
    case 'AUTHENTICATION_FAILED':
    case 'ENDPOINT_NOT_FOUND':
    case 'ENDPOINT_ERROR':
    case 'REDIRECT_REJECTED':
      return 'reachable';
    case 'NETWORK_ERROR':
    case 'TIMEOUT':
      return 'unreachable';
    default:
      return 'unknown';
  }
}

function describeAuthentication(
  { auth }: ConnectionRecord,
  { list, errorCode }: CatalogReading,
): ModelCatalogSnapshot['authentication'] {
  if (errorCode === 'AUTHENTICATION_FAILED') return 'invalid';
  if (errorCode === 'CREDENTIAL_REQUIRED') return 'missing';
  if (auth === 'none') return 'not-required';
  return list && !errorCode ? 'valid' : 'unknown';
}
