import { isFields } from '#shared/fields.ts';
import { UNSAFE_KEYS } from './bound-value.ts';

/*
 * Takes secrets out of whatever leaves the agents' code. Errors, logs and diagnostics are redacted strictly: whatever
 * follows "password:" goes. In a conversation people must be able to read their code, so there only what looks like a key
 * goes: `const token = getToken()` stays.
 */

const REDACTED = '[redacted]';
const MAX_DEPTH = 12;

const SECRET_OBJECT_KEYS = new Set([
  'token',
  'apikey',
  'accesstoken',
  'refreshtoken',
  'authtoken',
  'idtoken',
  'sessiontoken',
  'authorization',
  'password',
  'clientsecret',
  'secretaccesskey',
  'privatekey',
  'secret',
  'credential',
  'credentials',
  'cookie',
  'setcookie',
]);

const NAMES =
  'api[_-]?key|access[_-]?token|refresh[_-]?token|auth[_-]?token|id[_-]?token|token|authorization|password|' +
  'client[_-]?secret|secret[_-]?access[_-]?key|private[_-]?key';
const VARIABLES =
  '_(?:API_KEY|ACCESS_TOKEN|REFRESH_TOKEN|AUTH_TOKEN|ID_TOKEN|SESSION_TOKEN|CLIENT_SECRET|SECRET_ACCESS_KEY|' +
  'PRIVATE_KEY|PASSWORD|CREDENTIALS?)';

/** "password: x", "API_KEY=x", and the same in JSON. `value` says what a secret may be, and so how far it reaches. */
function namedSecrets(value: string, colon = '\\s*:\\s*', equals = '\\s*=\\s*'): readonly RegExp[] {
  return [
    new RegExp(`(\\b(?:${NAMES})["']?(?:${colon}|${equals}))(?:${value})`, 'gi'),
    new RegExp(`(\\b[A-Z][A-Z0-9_]*${VARIABLES}${equals})(?:${value})`, 'g'),
  ];
}

const QUOTED = `"(?:[^"\\\\]|\\\\.)*"|'(?:[^'\\\\]|\\\\.)*'`;
const STRICT = namedSecrets(`${QUOTED}|[^\\s,;]+`);
const IN_CONVERSATIONS = namedSecrets(`["']?(?=[A-Za-z_+/=-]*\\d)[A-Za-z0-9_+/=-]{16,}["']?`);

/** They are known by their form, whatever stands before them. */
const KEYS_BY_FORM = [
  /(\b)sk-[A-Za-z0-9_-]{12,}\b/g,
  /(\b)AIza[A-Za-z0-9_-]{20,}\b/g,
  /(\b)gh[pousr]_[A-Za-z0-9]{20,}\b/g,
];
const BEARER = /(\bBearer\s+)[A-Za-z0-9._~+/-]{12,}/gi;

/**
 * People must see what they allow, and whoever writes a command can call anything a token. So only one plain word goes
 * that nothing would run or open: "TOKEN= ./program" runs the program, and `TOKEN="$(program)"` does, too. What only looks
 * like a key may be the name of a file.
 */
const IN_COMMANDS = [
  /([:=] ?Bearer )[\w.~+-]{12,}/gi,
  ...namedSecrets(`["']?[\\w.~+=-]+["']?(?=["'\\s,;|&<>)}]|$)`, ': ?', '='),
];

/** For errors, logs and diagnostics. */
export function redactSecretText(value: unknown): string {
  return redact(value, [...KEYS_BY_FORM, BEARER, ...STRICT]);
}

/** For what people and agents say and write. */
export function redactConversationText(value: unknown): string {
  return redact(value, [...KEYS_BY_FORM, BEARER, ...IN_CONVERSATIONS]);
}

/** For what somebody is asked to allow. */
export function redactCommandText(value: unknown): string {
  return redact(value, IN_COMMANDS);
}

/** What the first group has found stays. */
function redact(value: unknown, secrets: readonly RegExp[]): string {
  return secrets.reduce((text, pattern) => text.replace(pattern, `$1${REDACTED}`), String(value));
}

/** A copy without secrets: in all texts, and whatever stands under a key such as "token". */
export function redactSecrets(value: unknown, redactText = redactSecretText, depth = 0): unknown {
  if (depth > MAX_DEPTH) return '[truncated]';
  if (typeof value === 'string') return redactText(value);
  if (Array.isArray(value)) return value.map((entry) => redactSecrets(entry, redactText, depth + 1));
  if (!isFields(value)) return value;
  const entries = Object.entries(value).filter(([key]) => !UNSAFE_KEYS.includes(key));
  return Object.fromEntries(
    entries.map(([key, field]) => [
      key,
      isSecretKey(key) ? REDACTED : redactSecrets(field, redactText, depth + 1),
    ]),
  );
}

function isSecretKey(key: string): boolean {
  return SECRET_OBJECT_KEYS.has(key.replaceAll(/[^A-Za-z0-9]/g, '').toLowerCase());
}
