/*
 * Runs the vault on a real folder with fake secrets, and varies one condition at a time: a new
 * instance, an unprotected backend, a changed key, a renamed file.
 */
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
  // The closing quote matters: the entry has a field named secret_ref, so the bare word would be
  // found even in a sealed file.
  expect(readFileSync(path.join(folder, file!), 'utf8')).not.toContain('secret"');
  expect(await createCloudPublishSecretVault(folder, secrets).get(reference)).toBe('secret');

  const unprotected = createCloudPublishSecretVault(folder, { ...secrets, backend: () => 'basic_text' });
  await expect(unprotected.put(other, 'secret')).rejects.toMatchObject({
    code: 'SECURE_STORAGE_UNAVAILABLE',
  });
  await expect(unprotected.get(reference)).rejects.toThrow('unprotected');
  // Sealing still works here and only opening fails, so the secret is lost for good and the answer
  // is null instead of an error.
  const reset = { ...secrets, decrypt: () => Promise.reject(new Error('Made with another key.')) };
  expect(await createCloudPublishSecretVault(folder, reset).get(reference)).toBeNull();
  // The entry still names its old reference inside, so it does not count under the new name.
  renameSync(path.join(folder, file!), path.join(folder, `${other}.secret.json`));
  expect(await vault.get(other)).toBeNull();
  await unprotected.clear(other);
  expect(readdirSync(folder)).toEqual([]);
  await expect(vault.put('../elsewhere', 'secret')).rejects.toThrow('reference is invalid');
});
