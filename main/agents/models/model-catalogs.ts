import { knownErrorCode } from '#shared/agents/models/connection-error.ts';
import { projectModelCatalog, type CatalogReading } from './catalog-projection.ts';
import type { ConnectionRecord } from './connection-store.ts';
import type { ModelList, ReadServer } from './drivers/model-driver.ts';
import { MODEL_DRIVERS } from './drivers/model-drivers.ts';
import { readModelServer } from './drivers/read-model-server.ts';
import type { ReadEnvironment } from './drivers/server-route.ts';

/** It lasts until the connection changes in what matters. */
interface ServerReading extends CatalogReading {
  readonly stop: AbortController;
}

/** The models that each connection offers. They live in memory only, and are read when they are first needed. */
export function createModelCatalogs(
  readKey: (record: ConnectionRecord) => Promise<string | null>,
  onChanged: () => void,
  readEnvironment?: ReadEnvironment,
) {
  const readings = new Map<string, ServerReading>();

  /** Completes when the server has answered or failed. Who asks meanwhile waits for the same answer. */
  function refresh(record: ConnectionRecord): Promise<void> {
    const reading = readings.get(record.id) ?? {
      stop: new AbortController(),
      list: null,
      errorCode: null,
      running: null,
    };
    readings.set(record.id, reading);
    if (!reading.running) {
      reading.running = run(record, reading);
      onChanged();
    }
    return reading.running;
  }

  async function run(record: ConnectionRecord, reading: ServerReading): Promise<void> {
    const outcome = await readList(record, reading.stop.signal).catch(knownErrorCode);
    if (reading.stop.signal.aborted) return;
    reading.running = null;
    if (typeof outcome === 'string') reading.errorCode = outcome;
    else Object.assign(reading, { list: outcome, errorCode: null });
    onChanged();
  }

  async function readerOf(record: ConnectionRecord, stop: AbortSignal): Promise<ReadServer> {
    const apiKey = await readKey(record);
    return (address, { signal = stop, ...options } = {}) =>
      readModelServer(address, {
        ...options,
        ...(readEnvironment && { readEnvironment }),
        apiKey,
        signal: AbortSignal.any([stop, signal]),
      });
  }

  async function readList(record: ConnectionRecord, stop: AbortSignal): Promise<ModelList> {
    return MODEL_DRIVERS[record.driver].list(record, await readerOf(record, stop));
  }

  /**
   * Servers on this machine tell only of a loaded model how much it takes, which is often far less than it could. What they
   * give to one, they give to the others too, as far as is known.
   */
  async function load(record: ConnectionRecord, modelId: string): Promise<void> {
    const reading = readings.get(record.id);
    const driver = MODEL_DRIVERS[record.driver];
    if (!reading?.list || !driver.load) return;
    const read = await readerOf(record, reading.stop.signal);
    const contextWindow = await driver.load(record.baseUrl, modelId, read).catch(() => null);
    if (contextWindow === null || !reading.list) return;
    const models = reading.list.models.map((model) =>
      model.id === modelId || model.contextWindow === null ? { ...model, contextWindow } : model,
    );
    reading.list = { ...reading.list, models };
    onChanged();
  }

  return Object.freeze({
    refresh,
    load,
    /** Reads what was never read, or failed the last time: the server may run by now, as somebody hopes who tries again. */
    async refreshWhenDue(record: ConnectionRecord): Promise<void> {
      const reading = readings.get(record.id);
      if (!reading?.list || reading.errorCode !== null) await refresh(record);
    },
    /** The connection is gone, or another one now. */
    forget(connectionId: string): void {
      readings.get(connectionId)?.stop.abort();
      readings.delete(connectionId);
    },
    snapshot: (record: ConnectionRecord) => projectModelCatalog(record, readings.get(record.id)),
  });
}
