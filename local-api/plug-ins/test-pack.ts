/*
 * Makes packs for tests, signed with a key pair that is generated anew for each signer.
 * `createTestSigner` gives the public half as a `TrustedSigner` and keeps the private half within
 * its functions, so that a test can trust the signer or leave them unknown. `makePack` writes a
 * manifest and a few files into an archive and passes it to `signArchive`, which also takes
 * archives made elsewhere.
 */
import { generateKeyPairSync } from 'node:crypto';
import { createPackageSignature } from './sign-package.ts';
import type { TrustedSigner } from './trusted-signers.ts';
import { writeZip } from './write-zip.ts';

/** A pack as it is on its way to somebody. */
export interface TestPack {
  readonly archive: Buffer;
  readonly signature: string;
}

/** Somebody who makes packs, with a key that is as old as the test. */
export function createTestSigner(publisher = 'marrovek-test', keyId = `${publisher}-key`) {
  const { privateKey, publicKey } = generateKeyPairSync('ed25519');
  const publicKeyPem = publicKey.export({ type: 'spki', format: 'pem' }).toString();
  const signer: TrustedSigner = { keyId, publisher, publicKeyPem };
  const signArchive = (archive: Buffer): TestPack => ({
    archive,
    signature: createPackageSignature(archive, { keyId, publisher, privateKey }),
  });
  // `changes` come last and reach only the manifest: a `version` among them leaves the page and
  // the parts with that of the argument.
  const makePack = (version = '1.0.0', changes: object = {}): TestPack =>
    signArchive(
      writeZip([
        { name: 'manifest.json', bytes: JSON.stringify(makeManifest({ publisher, version, ...changes })) },
        { name: 'index.html', bytes: `<p>${version}` },
        { name: 'parts/Zeta.js', bytes: version },
        { name: 'parts/ångström.js', bytes: version.repeat(100) },
      ]),
    );
  return { signer, signArchive, makePack };
}

/** One without faults, but for the changes. */
export function makeManifest(changes: object = {}): Record<string, unknown> {
  // Read first because `defaultViewer` repeats it: 'org.example.other' gives
  // 'plugin:org.example.other'. The changes are spread last and replace whole values, so
  // `permissions` must be given in full.
  const { id = 'org.example.pack' } = changes as { readonly id?: string };
  return {
    schemaVersion: 1,
    id,
    publisher: 'marrovek-test',
    version: '1.0.0',
    engines: { marrovek: '^1.2.0', viewerApi: '1' },
    activationEvents: ['onFileExtension:.glb'],
    viewer: { entry: 'index.html', source: 'range-resource', sources: ['local'], runtime: ['webgl'] },
    formats: [
      {
        id: 'model',
        label: 'Models',
        extensions: ['.glb'],
        mimeTypes: ['model/gltf-binary'],
        category: 'binary',
        defaultViewer: `plugin:${id}`,
        editable: false,
      },
    ],
    permissions: { currentDocument: ['metadata', 'readRange'], relatedFiles: 'none', network: [] },
    ...changes,
  };
}
