/*
 * Builds the model list that is shown for a connection from two sources: the last reading of its
 * server and the record that the user has saved. It changes neither; each adjustment returns a
 * copy of the model. The status is derived from the same reading.
 */
import type { ModelConnectionErrorCode } from '#shared/agents/models/connection-error.ts';
import type { ConnectionModel, ModelCatalog } from '#shared/agents/models/model-connections.ts';
import type { ConnectionRecord } from './connection-store.ts';
import { modelEntry, type ModelList } from './drivers/model-driver.ts';

/** What a server has told of its models. */
export interface CatalogReading {
  /** The last one that came; those after it may have failed. */
  list: ModelList | null;
  /** Of the last attempt. */
  errorCode: ModelConnectionErrorCode | null;
  /**
   * While this is set, `list` and `errorCode` may still hold the outcome of an earlier attempt.
   */
  running: Promise<void> | null;
}

const NOTHING_READ: CatalogReading = { list: null, errorCode: null, running: null };

/** The models of a connection: what the server has told, together with what the user knows of them. */
export function projectModelCatalog(
  record: ConnectionRecord,
  reading: CatalogReading = NOTHING_READ,
): ModelCatalog {
  const { list, errorCode } = reading;
  return {
    status: describeStatus(reading),
    isRead: list !== null,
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
  // No manual id counts as listed, so nothing is added. An id the server also tells is not added
  // twice.
  const isListed = manualModelId === null || listed.some(({ id }) => id === manualModelId);
  const manual = isListed ? null : modelEntry(manualModelId);
  return [...listed, ...(manual ? [manual] : [])].map((model) =>
    withVerification(record, withContextWindow(record, model)),
  );
}

function withContextWindow(
  { manualContextWindow }: ConnectionRecord,
  model: ConnectionModel,
): ConnectionModel {
  // The server's own figure wins. Otherwise the user's is used up to the known maximum: 200,000
  // with a maximum of 128,000 gives 128,000.
  if (model.contextWindow !== null || manualContextWindow === null) return model;
  return {
    ...model,
    contextWindow: Math.min(manualContextWindow, model.maxContextWindow ?? manualContextWindow),
  };
}

function withVerification({ verifications }: ConnectionRecord, model: ConnectionModel): ConnectionModel {
  // Model ids are free text, so one like `constructor` must not match an inherited property.
  if (!Object.hasOwn(verifications, model.id)) return model;
  const capabilities = { ...model.capabilities, text: 'supported', tools: 'supported' } as const;
  return { ...model, capabilities, isVerified: true };
}

function describeStatus({ list, errorCode, running }: CatalogReading): ModelCatalog['status'] {
  // The order matters: a running read hides an earlier error, and an error makes an existing list
  // stale rather than failed.
  if (running) return 'refreshing';
  if (errorCode) return list ? 'stale' : 'failed';
  return list ? 'ready' : 'unread';
}
