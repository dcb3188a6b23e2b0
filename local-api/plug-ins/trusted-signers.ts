/** Somebody whose packs are installed. */
export interface TrustedSigner {
  readonly keyId: string;
  readonly publisher: string;
  /** Of the kind Ed25519. */
  readonly publicKeyPem: string;
}

/** Those of every release. They stand in the code, which the signature of the application covers. */
const VIEWER_PACK_TRUSTED_SIGNERS: readonly TrustedSigner[] = [];

/** A release that offers packs but trusts nobody would install none. */
export function assertViewerPackReleaseTrust(
  offersPacks: boolean,
  signers: readonly TrustedSigner[] = VIEWER_PACK_TRUSTED_SIGNERS,
): void {
  if (!offersPacks || signers.length > 0) return;
  throw new Error(
    'Viewer Pack release check failed: add at least one reviewed production public signer before packaging an external-viewer-packs release.',
  );
}

/** Where a build from sources wants it, they also have one for packs in the making. */
export function listTrustedSigners(
  isPackaged: boolean,
  environment: NodeJS.ProcessEnv = process.env,
): readonly TrustedSigner[] {
  const publicKeyPem = environment['MARROVEK_VIEWER_PACK_TEST_PUBLIC_KEY'];
  const isAllowed = !isPackaged && environment['MARROVEK_VIEWER_PACK_ALLOW_TEST_KEYS'] === '1';
  if (!isAllowed || publicKeyPem === undefined) return VIEWER_PACK_TRUSTED_SIGNERS;
  const keyId = environment['MARROVEK_VIEWER_PACK_TEST_KEY_ID'] ?? 'marrovek-test-local';
  const publisher = environment['MARROVEK_VIEWER_PACK_TEST_PUBLISHER'] ?? 'marrovek-test';
  return [...VIEWER_PACK_TRUSTED_SIGNERS, { keyId, publisher, publicKeyPem }];
}
