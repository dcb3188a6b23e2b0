import { createHash, sign, type KeyObject } from 'node:crypto';

/** The text of the `.sig` file that lies beside a pack. Those who make packs need it; the application only reads it. */
export function createPackageSignature(
  archive: Uint8Array,
  signer: { readonly keyId: string; readonly publisher: string; readonly privateKey: KeyObject },
): string {
  const envelope = {
    schemaVersion: 1,
    algorithm: 'Ed25519',
    keyId: signer.keyId,
    publisher: signer.publisher,
    packageSha256: createHash('sha256').update(archive).digest('hex'),
    signature: sign(null, archive, signer.privateKey).toString('base64url'),
  };
  return `${JSON.stringify(envelope, null, 2)}\n`;
}
