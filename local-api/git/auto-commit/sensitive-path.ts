const NAMES = new Set([
  '.env',
  '.git-credentials',
  '.npmrc',
  '.pypirc',
  'credentials',
  'credentials.json',
  'id_dsa',
  'id_ecdsa',
  'id_ed25519',
  'id_rsa',
  'secrets.json',
  'secrets.yaml',
  'secrets.yml',
]);
const FORM = /^\.env\.|\.(?:pem|key|p12|pfx|kdbx)$/;
const FOLDERS = new Set(['.ssh', '.aws', '.gnupg']);

/** Whether a file looks like one with passwords or keys: once committed, they stay in the history. */
export function isSensitivePath(relativePath: string): boolean {
  const segments = relativePath.toLowerCase().split('/');
  const name = segments.at(-1)!;
  return NAMES.has(name) || FORM.test(name) || segments.some((segment) => FOLDERS.has(segment));
}
