import { createHash, createPublicKey, verify } from 'node:crypto';
import { codedError } from '#shared/coded-error.ts';
import { isFields } from '#shared/fields.ts';
import { isValidPublisher } from './pack-manifest.ts';
import { invalidPack } from './read-pack-archive.ts';
import type { TrustedSigner } from './trusted-signers.ts';

interface Envelope {
  readonly keyId: string;
  readonly publisher: string;
  /** Of the whole archive, as is the signature. */
  readonly packageSha256: string;
  readonly signature: string;
}

/** What each field of an envelope has to be, in the order in which faults are told. */
const FIELDS: readonly (readonly [name: string, fault: string, isRight: (value: unknown) => boolean])[] = [
  ['schemaVersion', 'envelope-schema-unsupported', (value) => value === 1],
  ['algorithm', 'envelope-algorithm-unsupported', (value) => value === 'Ed25519'],
  ['keyId', 'envelope-key-id-invalid', (value) => isValidPublisher(value) && value.length > 2],
  ['publisher', 'envelope-publisher-invalid', isValidPublisher],
  ['packageSha256', 'envelope-sha256-invalid', (value) => /^[0-9a-f]{64}$/.test(String(value))],
  ['signature', 'envelope-signature-invalid', (value) => /^[\w-]{80,128}$/.test(String(value))],
];

/** The signer, if it is one of these who has signed exactly these bytes; fails otherwise. */
export function verifyPackageSignature(
  archive: Uint8Array,
  envelope: Uint8Array,
  signers: readonly TrustedSigner[],
): { readonly signer: TrustedSigner; readonly packageSha256: string } {
  const { keyId, publisher, packageSha256, signature } = parsePackageSignatureEnvelope(envelope);
  if (createHash('sha256').update(archive).digest('hex') !== packageSha256) {
    throw refusal('VIEWER_PACK_CHANGED', 'package-sha256-mismatch');
  }
  if (signers.length === 0) {
    const message = 'This build has no trusted Viewer Pack publishers configured.';
    throw codedError('VIEWER_PACK_UNTRUSTED', message);
  }
  const signer = signers.find((each) => each.keyId === keyId);
  if (!signer) throw refusal('VIEWER_PACK_UNTRUSTED', 'signer-not-trusted');
  if (signer.publisher !== publisher) throw refusal('VIEWER_PACK_UNTRUSTED', 'signer-publisher-mismatch');
  const key = createPublicKey(signer.publicKeyPem);
  // In this thread: another one would need a copy of the whole pack, which takes longer than the sum.
  if (!verify(null, archive, key, Buffer.from(signature, 'base64url'))) {
    throw refusal('VIEWER_PACK_UNTRUSTED', 'signature-mismatch');
  }
  return { signer, packageSha256 };
}

const refusal = (code: string, reason: string) =>
  codedError(code, `Viewer Pack signature rejected (${reason}).`);

function parsePackageSignatureEnvelope(bytes: Uint8Array): Envelope {
  const refuse = (reason: string): never => {
    throw invalidPack(`Viewer Pack signature rejected (${reason}).`);
  };
  let value: unknown;
  try {
    value = JSON.parse(Buffer.from(bytes).toString('utf8'));
  } catch {
    refuse('envelope-json-invalid');
  }
  if (!isFields(value)) return refuse('envelope-invalid');
  if (Object.keys(value).some((key) => FIELDS.every(([name]) => name !== key))) {
    refuse('envelope-unknown-fields');
  }
  for (const [name, fault, isRight] of FIELDS) if (!isRight(value[name])) refuse(fault);
  return value as unknown as Envelope;
}
