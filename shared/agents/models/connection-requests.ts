/*
 * Turns what a page sends about model connections into typed requests, or throws a
 * `connectionError`. Saving an existing connection and verifying a model both go through
 * `parseTarget`, which demands an id together with the generation that the page has seen. A parsed
 * save has its name trimmed and its address in normal form, so `keepsTrust` can compare it with a
 * connection by plain equality.
 */
import { fieldsOf, isFields, type Fields } from '../../fields.ts';
import { connectionError } from './connection-error.ts';
import { isLocalAddress, normalizeModelBaseUrl } from './model-address.ts';
import {
  MODEL_CONNECTION_DRIVERS,
  MODEL_CONNECTION_LIMITS,
  MODEL_SOURCE_KINDS,
  type ModelConnectionDriver,
  type ModelConnectionSettings,
  type ModelConnectionSourceKind,
} from './model-connections.ts';
import { connectionId, connectionText, MAX_MODEL_ID_LENGTH } from './model-route.ts';

/* What pages ask of the model connections, and how it is checked. Each check fails with the code of the first broken rule. */

export interface SaveModelConnectionRequest extends ModelConnectionSettings {
  /** Null for a new connection. */
  readonly id: string | null;
  /** The one that was edited. Null for a new connection. */
  readonly expectedGeneration: number | null;
  /** Only when the user has typed one. */
  readonly apiKey?: string;
}

/**
 * Name, source kind and default model are left out: changing them alone costs no trust.
 */
const TRUST = [
  'baseUrl',
  'driver',
  'auth',
  'serverToolsDisabled',
  'manualModelId',
  'manualContextWindow',
] as const satisfies readonly (keyof ModelConnectionSettings)[];

/** Whether agents may go on working with a connection after this save. */
export function keepsTrust(
  connection: Omit<ModelConnectionSettings, 'sourceKind'>,
  request: SaveModelConnectionRequest,
): boolean {
  // Any key in the request ends trust, even one equal to the old, since there is no old key here
  // to compare with.
  return request.apiKey === undefined && TRUST.every((name) => connection[name] === request[name]);
}

export interface ModelConnectionTarget {
  readonly id: string;
  readonly expectedGeneration: number;
}

export interface VerifyModelRequest extends ModelConnectionTarget {
  readonly modelId: string;
}

const MAX_NAME_LENGTH = 120;
const MIN_KEY_LENGTH = 8;
const CONTEXT_WINDOW_RANGE = { min: 1_024, max: 10_000_000 } as const;

export function parseSaveRequest(given: unknown): SaveModelConnectionRequest {
  const fields = requestFields(given);
  const { apiKey, manualContextWindow } = fields;
  const driver = MODEL_CONNECTION_DRIVERS.find((known) => known === fields['driver']);
  const auth = fields['auth'];
  if (!driver || (auth !== 'none' && auth !== 'bearer')) throw connectionError('INVALID_CONFIGURATION');
  // Without an id, a generation that was sent is ignored. With one, it is required.
  const target = isMissing(fields['id']) ? { id: null, expectedGeneration: null } : parseTarget(fields);
  // Null counts as no key, but empty text does not, and is refused as too short.
  if (!isMissing(apiKey) && !isKey(apiKey)) throw connectionError('INVALID_KEY');
  if (!isMissing(manualContextWindow) && !isContextWindow(manualContextWindow)) {
    throw connectionError('INVALID_CONTEXT');
  }
  const name = connectionText(fields['name'], MAX_NAME_LENGTH);
  const baseUrl = normalizeModelBaseUrl(fields['baseUrl']);
  // A null key spreads to nothing, so the field is absent and `keepsTrust` sees undefined.
  return {
    ...target,
    driver,
    name,
    baseUrl,
    sourceKind: readSourceKind(fields['sourceKind']) ?? usualSourceKind(driver, baseUrl),
    auth,
    defaultModelId: optionalModelId(fields['defaultModelId']),
    manualModelId: optionalModelId(fields['manualModelId']),
    manualContextWindow: manualContextWindow ?? null,
    serverToolsDisabled: fields['serverToolsDisabled'] === true,
    ...(apiKey && { apiKey }),
  };
}

function readSourceKind(value: unknown): ModelConnectionSourceKind | null {
  const kind = MODEL_SOURCE_KINDS.find((known) => known === value) ?? null;
  // Missing or empty gives null, and the caller falls back to `usualSourceKind`. "managed" is no
  // choice of the user and fails here.
  if (kind === null && !isMissing(value) && value !== '') throw connectionError('INVALID_CONFIGURATION');
  return kind;
}

/** Unless the user says otherwise. */
export function usualSourceKind(driver: ModelConnectionDriver, baseUrl: string): ModelConnectionSourceKind {
  const isLocal = driver !== 'openai-compatible' || isLocalAddress(baseUrl);
  return isLocal ? 'local' : 'api';
}

export function parseRefreshRequest(given: unknown): { readonly id: string } {
  return { id: connectionId(requestFields(given)['id']) };
}

export function parseTarget(given: unknown): ModelConnectionTarget {
  const fields = requestFields(given);
  const id = connectionId(fields['id']);
  const expectedGeneration = fields['expectedGeneration'];
  // Generations count from 1, so 0, 1.5 and "1" all fail. The id was checked before, so a bad id
  // is what gets reported when both are wrong.
  if (isWholeNumber(expectedGeneration) && expectedGeneration >= 1) return { id, expectedGeneration };
  throw connectionError('INVALID_CONFIGURATION');
}

export function parseVerifyRequest(given: unknown): VerifyModelRequest {
  const modelId = requestFields(given)['modelId'];
  // The target is spread first, so its errors come before those of the model id.
  return { ...parseTarget(given), modelId: connectionText(modelId, MAX_MODEL_ID_LENGTH) };
}

function requestFields(given: unknown): Fields {
  if (isMissing(given) || isFields(given)) return fieldsOf(given);
  throw connectionError('INVALID_CONFIGURATION');
}

function optionalModelId(value: unknown): string | null {
  // Blanks alone are not empty here: they reach `connectionText` and are refused.
  return isMissing(value) || value === '' ? null : connectionText(value, MAX_MODEL_ID_LENGTH);
}

/** Other characters cannot be sent, and were hardly meant. */
export function isKey(value: unknown): value is string {
  // Printable ASCII, space included. A line break in a key would otherwise end the header that
  // carries it.
  const isText = typeof value === 'string' && /^[\x20-\x7E]+$/u.test(value);
  return isText && value.length >= MIN_KEY_LENGTH && value.length <= MODEL_CONNECTION_LIMITS.keyLength;
}

export function isContextWindow(value: unknown): value is number {
  // Both ends belong to the range: 1,024 passes and 1,023 does not.
  return isWholeNumber(value) && value >= CONTEXT_WINDOW_RANGE.min && value <= CONTEXT_WINDOW_RANGE.max;
}

function isWholeNumber(value: unknown): value is number {
  return Number.isSafeInteger(value);
}

function isMissing(value: unknown): value is null | undefined {
  return value === null || value === undefined;
}
