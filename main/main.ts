import path from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { explained } from '#local-api/files/explained-failure.ts';
import { createChromiumRuntime } from '#runtime/chromium/chromium-runtime.ts';
import { describeError } from '#shared/describe-error.ts';
import { resolveRuntimeAppImage } from './launch/app-image.ts';
import { configureDesktopApplicationIdentity, loadDesktopBuildInfo } from './launch/build-info.ts';
import { startFileThreads } from './launch/file-threads.ts';
import { createDesktopLaunchIntent, findMissingFolder } from './launch/launch-intent.ts';
import { startPageEngine } from './launch/page-engine.ts';
import { acquireRendererOutputLease } from './launch/renderer-output-lease.ts';
import { installBrokenStdioGuards } from './launch/stdio-guard.ts';

installBrokenStdioGuards();
startFileThreads();
process.on('unhandledRejection', reportFailure);
// Windows looks for a program in the current folder first, which may be anybody's project with a git.exe of its own.
if (process.platform === 'win32') process.env['NoDefaultCurrentDirectoryInExePath'] = '1';

// This module runs as out/main.js.
const applicationFolder = path.dirname(path.dirname(fileURLToPath(import.meta.url)));
const runtime = createChromiumRuntime({ applicationFolder });
const { facts } = runtime;
// The commit behind a build from sources is known to git, for which the browser must not wait.
const packagedBuild = facts.packaged ? loadDesktopBuildInfo({ facts }) : null;
const { applicationName, userDataPath } = configureDesktopApplicationIdentity({
  runtime,
  channel: packagedBuild?.channel ?? 'dev',
});
if (facts.packaged) process.argv.splice(1, 1); // this script: whoever starts a package names only what to open
const launchIntent = createDesktopLaunchIntent({ isPackaged: facts.packaged });

const isFirst = await explained(
  'The folder for its settings can’t be used',
  runtime.claimInstance({ ...launchIntent }),
).catch(stop);
if (!isFirst) process.exit(0);
process.on('uncaughtException', reportFailure);

try {
  const developmentServer = facts.packaged ? undefined : process.env['MARROVEK_DESKTOP_DEV_URL'];
  startPageEngine(runtime, developmentServer);
  await nextTurn(); // the browser's process starts in this one, and everything else is built while it starts
  if (!facts.packaged && !developmentServer) await claimPageBuild();
  const buildInfo = packagedBuild ?? loadDesktopBuildInfo({ facts });
  const { startApplication } = await import('./application.ts');
  await startApplication({
    runtime,
    buildInfo,
    appName: applicationName,
    userDataPath,
    iconPath: resolveRuntimeAppImage({ facts, channel: buildInfo.channel }),
    launchIntent,
    missingFolder: findMissingFolder({ isPackaged: facts.packaged }),
    developerTools: Boolean(developmentServer),
  });
} catch (error) {
  console.error('marrovek failed to start:', error);
  stop(error);
}

/** One step that fails in the background must not end all windows and take unsaved text with them. */
function reportFailure(error: unknown): void {
  console.error('A step in the background failed:', error);
}

function stop(error: unknown): never {
  runtime.dialogs.stop(applicationName, describeError(error));
  return process.exit(1);
}

/** The built page is read from its folder until the application ends; no build may replace it meanwhile. */
async function claimPageBuild(): Promise<void> {
  const outputDirectory = path.join(applicationFolder, 'dist');
  try {
    runtime.on('ended', await acquireRendererOutputLease({ outputDirectory, mode: 'preview' }));
  } catch (error) {
    // Who may only read the application has nothing to build either.
    if (!['EACCES', 'EPERM', 'EROFS'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error;
  }
}
