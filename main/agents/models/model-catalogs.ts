import { knownErrorCode } from '#shared/agents/models/connection-error.ts';
import { projectModelCatalog, type CatalogReading } from './catalog-projection.ts';
import type { ConnectionRecord } from './connection-store.ts';
import type { ModelList } from './drivers/model-driver.ts';
import { MODEL_DRIVERS } from './drivers/model-drivers.ts';
import { readModelServer } from './drivers/read-model-server.ts';

/** It lasts until the connection changes in what matters. */
interface ServerReading extends CatalogReading {
  readonly stop: AbortController;
}

/** The models that each connection offers. They live in memory only, and are read when they are first needed. */
export function createModelCatalogs(
  readKey: (record: ConnectionRecord) => Promise<string | null>,
  onChanged: () => void,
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

  async function readList(record: ConnectionRecord, stop: AbortSignal): Promise<ModelList> {
    const apiKey = await readKey(record);
    return MODEL_DRIVERS[record.driver].list(record, (address, { body, signal = stop } = {}) =>
      readModelServer(address, { apiKey, body, signal: AbortSignal.any([stop, signal]) }),
    );
  }

  return Object.freeze({
    refresh,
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
