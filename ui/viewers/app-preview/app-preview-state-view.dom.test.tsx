/*
 * Renders the failed state with the output of a crashed Python and a crashed Node.js app, and
 * checks which line is shown as the reason.
 */
import { expect, test } from 'vitest';
import { render } from '../../fixtures/render.tsx';
import { AppPreviewStateView } from './app-preview-state-view.tsx';

test.each([
  ['Traceback:\n  File "a.py"\nKeyError: 3\n[marrovek] Stopping\n', 'KeyError: 3'],
  [
    "a.js:1\nError: Cannot find module 'express'\n    at a.js {\n  code: 'MODULE_NOT_FOUND'\n}\n\nNode.js v24.1.0\n",
    "Error: Cannot find module 'express'",
  ],
])('after %j, people read why the app has ended', (logs, reason) => {
  const ignore = (): void => {};
  render(
    <AppPreviewStateView
      appName="shop"
      state={{ status: 'error', runtime: null, error: null, logs }}
      canRun
      onRun={ignore}
      onEditSetup={ignore}
      onViewLogs={ignore}
      onCancel={ignore}
    />,
  );
  // Without a runtime, the command, folder and exit code are left out, so the first `dd` is the
  // last output.
  expect(document.querySelector('dd')!.textContent).toBe(reason);
});
