import { connectionError } from './connection-error.ts';

export const MAX_MODEL_ID_LENGTH = 300;
const CONTROL = /[\u0000-\u001F\u007F]/u; // oxlint-disable-line no-control-regex

export function connectionId(value: unknown): string {
  if (typeof value === 'string' && /^mc_[\da-f-]{36}$/u.test(value)) return value;
  throw connectionError('INVALID_CONNECTION');
}

/** Whether this can be a name or the id of a model. */
export function isConnectionText(value: unknown, maxLength: number): value is string {
  return (
    typeof value === 'string' && value.length <= maxLength && value.trim() !== '' && !CONTROL.test(value)
  );
}

/** The same without the space around it. */
export function connectionText(value: unknown, maxLength: number): string {
  if (isConnectionText(value, maxLength)) return value.trim();
  throw connectionError('INVALID_CONFIGURATION');
}

/** Names one model of one connection. Conversations keep it as the model that they use. */
export function modelRoute(connection: unknown, modelId: unknown): string {
  return `${connectionId(connection)}/${connectionText(modelId, MAX_MODEL_ID_LENGTH)}`;
}

export interface ModelRoute {
  readonly connectionId: string;
  /** May hold slashes itself. */
  readonly modelId: string;
}

export function parseModelRoute(route: unknown): ModelRoute {
  if (typeof route !== 'string') throw connectionError('MODEL_REQUIRED');
  const [connection, ...modelId] = route.split('/');
  if (modelId.length === 0) throw connectionError('INVALID_CONNECTION');
  return {
    connectionId: connectionId(connection),
    modelId: connectionText(modelId.join('/'), MAX_MODEL_ID_LENGTH),
  };
}
