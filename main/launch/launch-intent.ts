import { statSync } from 'node:fs';
import path from 'node:path';

/** What a launch asks to open. A later launch hands it to the running instance. */
export interface DesktopLaunchIntent {
  readonly version: typeof DESKTOP_LAUNCH_INTENT_VERSION;
  /** Absolute path of a folder; null when the command line names none. */
  readonly workspacePath: string | null;
}

export interface SecondInstanceLaunchResult {
  readonly status: 'opened-workspace' | 'revealed-window' | 'recovered-window' | 'ignored-error';
  readonly workspacePath: string | null;
}

interface CommandLine {
  isPackaged: boolean;
  argv?: readonly string[];
  workingDirectory?: string;
}

interface SecondInstanceLaunch extends CommandLine {
  launchIntent: unknown;
  openWorkspaceInNewWindow(folder: string): Promise<unknown>;
  revealOrCreateWindow(): Promise<unknown>;
  reportError(message: string, error: unknown): void;
}

const DESKTOP_LAUNCH_INTENT_VERSION = 1;

/** Of several folders the last one counts; options, files and anything else are passed over. */
export function createDesktopLaunchIntent(commandLine: CommandLine): DesktopLaunchIntent {
  return createIntent(listNamedPlaces(commandLine).findLast(isFolder) ?? null);
}

/** The last path on the command line, when none of its paths is a folder. */
export function findMissingFolder(commandLine: CommandLine): string | null {
  const places = listNamedPlaces(commandLine);
  return places.some(isFolder) ? null : (places.at(-1) ?? null);
}

/** Opens in the running instance what a later launch asks for, or at least shows a window. Never fails. */
export async function handleSecondInstanceLaunch(
  launch: SecondInstanceLaunch,
): Promise<SecondInstanceLaunchResult> {
  // The other instance may be of another version; its raw command line is always understood.
  const { workspacePath } =
    parseDesktopLaunchIntent(launch.launchIntent) ?? createDesktopLaunchIntent(launch);
  if (workspacePath !== null) {
    try {
      await launch.openWorkspaceInNewWindow(workspacePath);
      return { status: 'opened-workspace', workspacePath };
    } catch (error) {
      launch.reportError('Unable to open the workspace requested by a second marrovek instance:', error);
    }
  }
  try {
    await launch.revealOrCreateWindow();
    return { status: workspacePath === null ? 'revealed-window' : 'recovered-window', workspacePath };
  } catch (error) {
    launch.reportError('Unable to reveal marrovek after a second-instance launch:', error);
    return { status: 'ignored-error', workspacePath };
  }
}

function parseDesktopLaunchIntent(value: unknown): DesktopLaunchIntent | null {
  if (typeof value !== 'object' || value === null) return null;
  const { version, workspacePath } = value as Record<keyof DesktopLaunchIntent, unknown>;
  if (version !== DESKTOP_LAUNCH_INTENT_VERSION) return null;
  if (workspacePath === null) return createIntent(null);
  if (typeof workspacePath !== 'string' || !path.isAbsolute(workspacePath)) return null;
  return createIntent(path.resolve(workspacePath));
}

function listNamedPlaces(commandLine: CommandLine): readonly string[] {
  const { isPackaged, argv = process.argv, workingDirectory = '' } = commandLine;
  return argv
    .slice(isPackaged ? 1 : 2) // without the program, and the script that it runs
    .filter((argument) => argument.trim() !== '' && !argument.startsWith('-'))
    .map((argument) => resolveFrom(workingDirectory, argument));
}

/** Without a folder, from that of this process; it may have been deleted. */
function resolveFrom(folder: string, place: string): string {
  try {
    return path.resolve(folder, place);
  } catch {
    return place;
  }
}

function isFolder(place: string): boolean {
  try {
    return statSync(place).isDirectory();
  } catch {
    return false; // not a path at all, or one that this user may not see
  }
}

function createIntent(workspacePath: string | null): DesktopLaunchIntent {
  return Object.freeze({ version: DESKTOP_LAUNCH_INTENT_VERSION, workspacePath });
}
