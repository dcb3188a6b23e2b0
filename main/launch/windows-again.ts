import { usableText } from '#shared/fields.ts';
import type { ApplicationWindows, NewWindowOptions } from '../windows/application-windows.ts';

/** Whoever restarts the application finds the windows again, each with its folders. */
const VARIABLE = 'MARROVEK_WINDOWS_AGAIN';

/** The variables of the next start. The window that was used last comes last, and so on top. */
export function rememberWindows(
  windows: Pick<ApplicationWindows, 'all' | 'getWindowState'>,
): NodeJS.ProcessEnv {
  const states = windows.all().map(windows.getWindowState);
  const shown = states
    .filter(({ initialRestorePaths }) => initialRestorePaths.length > 0)
    .toSorted((one, other) => one.lastFocusedAt - other.lastFocusedAt)
    .map(({ workspaceId, initialRestorePaths }): NewWindowOptions => ({
      initialWorkspaceId: workspaceId,
      initialWorkspacePaths: initialRestorePaths,
    }));
  return { [VARIABLE]: JSON.stringify(shown) };
}

/** None after a usual start. What is started from here must not hear of them. */
export function takeWindows(): readonly NewWindowOptions[] {
  const shown = usableText(process.env[VARIABLE]);
  delete process.env[VARIABLE];
  return shown === null ? [] : (JSON.parse(shown) as NewWindowOptions[]);
}
