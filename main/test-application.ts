import { existsSync, mkdirSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { vi } from 'vitest';
import type { DesktopRuntime } from '#runtime/port.ts';
import { startApplication } from './application.ts';
import { loadDesktopBuildInfo } from './launch/build-info.ts';
import { startPageEngine } from './launch/page-engine.ts';

/** For tests: the whole application, as `main.ts` starts it, on the desktop in memory. */
export async function startTestApplication(
  runtime: DesktopRuntime,
  workspacePath: string | null = null,
): Promise<void> {
  const { application, applicationData } = runtime.facts.folders;
  for (const folder of [application, applicationData]) mkdirSync(folder, { recursive: true });
  for (const name of ['locales', 'assets', 'resources']) {
    const place = path.join(application, name);
    if (!existsSync(place)) symlinkSync(path.resolve(name), place);
  }
  vi.stubEnv('SHELL', '/bin/sh'); // the start-up files of a developer's own shell may take seconds
  startPageEngine(runtime);
  await startApplication({
    runtime,
    buildInfo: loadDesktopBuildInfo(runtime),
    appName: 'MarroVek',
    userDataPath: applicationData,
    iconPath: null,
    launchIntent: { version: 1, workspacePath },
  });
}
