import { createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { validateViewerPackManifest } from '#local-api/plug-ins/pack-manifest.ts';
import { verifyPackageSignature } from '#local-api/plug-ins/package-signature.ts';
import { readPackArchive } from '#local-api/plug-ins/read-pack-archive.ts';
import { createPackageSignature } from '#local-api/plug-ins/sign-package.ts';
import { writeZip } from '#local-api/plug-ins/write-zip.ts';

interface BuiltPack {
  /** The pack and its signature, as they are picked for installing. */
  readonly files: readonly [archive: string, signature: string];
  readonly unpackedBytes: number;
  /** With these, a MarroVek that runs from its sources installs what the key has signed. */
  readonly environment: Readonly<Record<string, string>>;
}

/**
 * Checks, packs and signs the folder of a viewer pack. The key is known by the name of its file. One that is not there
 * yet is made: it serves for trying only.
 */
export async function buildPack(
  folder: string,
  output: string,
  keyFile = path.join(output, 'test-key.pem'),
): Promise<BuiltPack> {
  const manifest = validateViewerPackManifest(
    JSON.parse(readFileSync(path.join(folder, 'manifest.json'), 'utf8')),
  );
  if (!manifest.ok) throw new Error(`manifest.json: ${manifest.errors.join(', ')}`);
  const { id, version, publisher } = manifest.value;
  const archive = writeZip(
    listFiles(folder).map((name) => ({ name, bytes: readFileSync(path.join(folder, name)) })),
  );
  let unpackedBytes = 0;
  // Refuses what an installation would refuse.
  for await (const { bytes } of readPackArchive(archive)) unpackedBytes += bytes.length;

  mkdirSync(output, { recursive: true });
  const privateKey = openKey(keyFile);
  const publicKeyPem = createPublicKey(privateKey).export({ type: 'spki', format: 'pem' }).toString();
  const keyId = path.parse(keyFile).name;
  const signature = createPackageSignature(archive, { keyId, publisher, privateKey });
  verifyPackageSignature(archive, Buffer.from(signature), [{ keyId, publisher, publicKeyPem }]);
  const file = path.join(output, `${id}-${version}.marroplugin`);
  writeFileSync(file, archive);
  writeFileSync(`${file}.sig`, signature);
  return {
    files: [file, `${file}.sig`],
    unpackedBytes,
    environment: {
      MARROVEK_ENABLE_EXTERNAL_VIEWER_PACKS: '1',
      MARROVEK_VIEWER_PACK_ALLOW_TEST_KEYS: '1',
      MARROVEK_VIEWER_PACK_TEST_KEY_ID: keyId,
      MARROVEK_VIEWER_PACK_TEST_PUBLISHER: publisher,
      MARROVEK_VIEWER_PACK_TEST_PUBLIC_KEY: publicKeyPem,
    },
  };
}

/** Without the hidden ones that some systems leave everywhere. In one order, so that the same files give the same pack. */
function listFiles(folder: string): readonly string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => path.relative(folder, path.join(entry.parentPath, entry.name)).replaceAll(path.sep, '/'))
    .filter((name) => !/(?:^|\/)\./.test(name))
    .toSorted();
}

function openKey(file: string): KeyObject {
  if (existsSync(file)) return createPrivateKey(readFileSync(file));
  const { privateKey } = generateKeyPairSync('ed25519');
  writeFileSync(file, privateKey.export({ type: 'pkcs8', format: 'pem' }), { mode: 0o600 });
  return privateKey;
}

if (import.meta.main) {
  const [folder, output = '.', keyFile] = process.argv.slice(2);
  if (folder === undefined) throw new Error('Usage: node build-pack.ts FOLDER [OUTPUT] [KEY.pem]');
  const { files, unpackedBytes, environment } = await buildPack(folder, output, keyFile);
  console.log(
    `${files.join('\n')}\n${unpackedBytes} bytes once it is installed.\n\nTo try it, start MarroVek from its sources with:\n`,
  );
  for (const [name, value] of Object.entries(environment)) console.log(`export ${name}='${value}'`);
}
