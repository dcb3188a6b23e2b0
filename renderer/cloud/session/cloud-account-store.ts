import type { CloudAuthState } from '#shared/cloud/cloud-account-bridge.ts';
import { parseCloudPublicSession } from '#shared/cloud/cloud-session.ts';
import { failureOf, type Failure } from '#shared/coded-error.ts';
import type { DesktopWith } from '#shared/has-service.ts';
import { createStateStore, type StateSource } from '#ui/core/state-store.ts';

/** What a window knows of the user's account with the cloud. */
export interface CloudAccountState extends CloudAuthState {
  /** Nobody knows yet whether somebody is signed in. */
  readonly isRestoring: boolean;
  /** It could not even be read: the keyring is locked. */
  readonly failure: Failure | null;
  /** The service of this application; null until it is known. */
  readonly apiBase: string | null;
  /** Where it has its pages for the browser. */
  readonly webOrigin: string | null;
}

const INITIAL: CloudAccountState = {
  status: 'restoring',
  session: null,
  isRestoring: true,
  failure: null,
  apiBase: null,
  webOrigin: null,
};

/** Asks for the account when somebody wants to know, and follows what happens to it in any window. */
export function createCloudAccountStore(
  desktop: DesktopWith<'cloud-account'>,
): StateSource<CloudAccountState> {
  const store = createStateStore(INITIAL, () => {
    void restore();
    return desktop.onCloudAuthStateChanged(receive);
  });

  function receive({ status, session: given }: CloudAuthState): void {
    const session = parseCloudPublicSession(given);
    store.set({ status, session, ...(session && { isRestoring: false, failure: null }) });
  }

  async function restore(): Promise<void> {
    store.set({ isRestoring: store.getState().session === null, failure: null });
    try {
      store.set(await desktop.readCloudConfiguration());
      await desktop.restoreCloudSession({});
      receive(await desktop.readCloudAuthState());
    } catch (error) {
      store.set({ status: 'signed-out', session: null, failure: failureOf(error) });
    }
    store.set({ isRestoring: false });
  }

  return store;
}
