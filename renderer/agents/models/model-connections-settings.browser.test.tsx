/*
 * Runs the settings page in a real browser against hand-made clients that implement just the calls
 * each test reaches. The first test goes from a found server through the form to a stored
 * connection, while the save itself never answers. The second begins with a stored connection
 * whose models are unverified and puts the page in a dialog, to see how far Escape reaches. Both
 * build their snapshots with the same helper, from a save request and a generation number.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import {
  parseSaveRequest,
  type SaveModelConnectionRequest,
} from '#shared/agents/models/connection-requests.ts';
import type { ModelConnectionSnapshot } from '#shared/agents/models/model-connections.ts';
import { render } from '#ui/fixtures/render.tsx';
import { DesktopDialog, DesktopDialogSurface } from '#ui/kit/overlays/desktop-dialog.tsx';
import '#ui/kit/styles/index.css';
import { ModelConnectionsSettingsView } from './model-connections-settings.tsx';
import type { ModelConnectionsClient } from './use-model-connections.ts';

/**
 * Shared by all snapshots here, so a higher generation reads as the same connection changed, not
 * as a second one.
 */
const ID = `mc_${'0'.repeat(36)}`;
const EMPTY: ModelConnectionSnapshot = { revision: 0, connections: [] };

/** What the main process announces of a connection to Ollama. */
function snapshotOf(request: SaveModelConnectionRequest, configGeneration: number): ModelConnectionSnapshot {
  // The key and the expected generation belong to the request alone and must not show up in what
  // is announced. `id: ID` further down comes after the spread, so it also replaces the id of the
  // request.
  const { expectedGeneration: _, apiKey: __, manualContextWindow: contextWindow, ...settings } = request;
  const capabilities = { text: 'supported', tools: 'supported', images: 'unknown' } as const;
  const model = { id: 'meadow', name: 'meadow', capabilities, contextWindow, maxContextWindow: null };
  const catalog = {
    status: 'ready',
    isRead: true,
    complete: true,
    errorCode: null,
    models: [model],
  } as const;
  const connection = { ...settings, manualContextWindow: contextWindow, id: ID, configGeneration };
  return {
    revision: configGeneration,
    connections: [{ ...connection, ...catalog, hasKey: false }],
  };
}

test('the form closes once the connection is stored, however long its server takes to answer', async () => {
  let announce: (snapshot: ModelConnectionSnapshot) => void;
  // The call is already recorded when this body runs, so the first save announces generation and
  // revision 1, above the 0 of the empty snapshot.
  const save = vi.fn<ModelConnectionsClient['save']>((request) => {
    announce(snapshotOf(request, save.mock.calls.length));
    // Never settles, so only the announcement one line earlier can close the form.
    return new Promise(() => {});
  });
  const ollama = { driver: 'ollama', name: 'Ollama', baseUrl: 'http://127.0.0.1:11434/v1' } as const;
  const client: Partial<ModelConnectionsClient> = {
    read: async () => ({ ok: true, value: EMPTY }),
    discover: async () => ({ ok: true, value: [ollama] }),
    subscribe(listener) {
      announce = listener;
      return () => {};
    },
    save,
  };
  render(<ModelConnectionsSettingsView client={client as ModelConnectionsClient} />);
  await page.getByRole('button', { name: 'Connect' }).click();
  const context = page.getByRole('textbox', { name: 'Context in tokens' });
  // Not a number: the form has to mark the field and keep the request back.
  await context.fill('many');
  await page.getByRole('button', { name: 'Save connection' }).click();
  await expect.element(context).toHaveAttribute('aria-invalid', 'true');
  expect(save).not.toHaveBeenCalled();
  // Left empty, the context does not stop the save. It is missed afterwards, on the page of the
  // stored connection.
  await context.fill('');
  await page.getByRole('button', { name: 'Save connection' }).click();

  // Without it no conversation could begin, and the page says so.
  await expect.element(page.getByText('Enter the context in tokens first')).toBeVisible();
  await expect.element(page.getByRole('button', { name: 'Verify' })).toBeDisabled();
  await page.getByRole('button', { name: 'Edit' }).click();
  // A locator searches anew at each use, so this one finds the field of the second form too.
  await context.fill('8192');
  await expect.element(page.getByText(/^Saving ends conversations/)).toBeVisible();
});

test('who has not verified a model yet sees where to do it, and Escape in the form leads back there', async () => {
  const request = {
    driver: 'openai-compatible',
    name: 'Large',
    baseUrl: 'https://models.example/v1',
  } as const;
  const { connections } = snapshotOf(
    parseSaveRequest({ ...request, auth: 'none', manualContextWindow: 8_192 }),
    1,
  );
  // With nothing known of any model the page opens this connection by itself, which is why Edit
  // can be pressed without opening it first.
  const unknown = { text: 'unknown', tools: 'unknown', images: 'unknown' } as const;
  // Numbered 0 to 29, so the search for "model 17" leaves one row and one Verify button to click.
  const models = Array.from({ length: 30 }, (_, index) => ({
    ...connections[0]!.models[0]!,
    id: `model-${index}`,
    name: `Model ${index}`,
    capabilities: unknown,
  }));
  const verify = vi.fn<ModelConnectionsClient['verify']>(() => new Promise(() => {}));
  const snapshot = { revision: 1, connections: [{ ...connections[0]!, id: ID, models }] };
  const client: Partial<ModelConnectionsClient> = {
    read: async () => ({ ok: true, value: snapshot }),
    subscribe: () => () => {},
    verify,
  };
  const closed = vi.fn();
  render(
    <DesktopDialog onClose={closed}>
      <DesktopDialogSurface ariaLabel="Settings">
        <ModelConnectionsSettingsView client={client as ModelConnectionsClient} />
      </DesktopDialogSurface>
    </DesktopDialog>,
  );
  await page.getByRole('button', { name: 'Edit' }).click();
  const source = page.getByRole('combobox', { name: 'Source' });
  await source.click();
  await userEvent.keyboard('{Escape}'); // closes the list
  await expect.element(source).toBeVisible();
  // The second Escape leaves the form but must not reach the dialog around it, which the last line
  // checks.
  await userEvent.keyboard('{Escape}');
  await page.getByRole('searchbox').fill('model 17');
  await page.getByRole('button', { name: 'Verify' }).click();
  expect(verify.mock.calls[0]![0]).toMatchObject({ modelId: 'model-17' });
  expect(closed).not.toHaveBeenCalled();
});
