import { readdirSync, readFileSync, renameSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { makeTestFolder } from '#local-api/test-folder.ts';
import { createFakeRuntime } from '#runtime/fake/fake-runtime.ts';
import { createCloudPublishSecretVault } from './secret-vault.ts';

test('a secret outlives the application, sealed; a foreign file or a missing keyring gives none away', async () => {
  const folder = makeTestFolder();
  const { secrets } = createFakeRuntime().runtime;
  const vault = createCloudPublishSecretVault(folder, secrets);
  const [reference, other] = [vault.createRef(), vault.createRef()];
  expect(await vault.get(reference)).toBeNull();
  await vault.put(reference.toUpperCase(), 'secret');
  const [file] = readdirSync(folder);
  expect(readFileSync(path.join(folder, file!), 'utf8')).not.toContain('secret"');
  expect(await createCloudPublishSecretVault(folder, secrets).get(reference)).toBe('secret');

  const unprotected = createCloudPublishSecretVault(folder, { ...secrets, backend: () => 'basic_text' });
  await expect(unprotected.put(other, 'secret')).rejects.toMatchObject({ code: 'CREDENTIAL_FAILED' });
  await expect(unprotected.get(reference)).rejects.toThrow('Unable to decrypt');
  renameSync(path.join(folder, file!), path.join(folder, `${other}.secret.json`));
  await expect(vault.get(other)).rejects.toThrow('Unable to decrypt');
  await unprotected.clear(other);
  expect(readdirSync(folder)).toEqual([]);
  await expect(vault.put('../elsewhere', 'secret')).rejects.toThrow('reference is invalid');
});
