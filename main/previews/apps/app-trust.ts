import { readFile } from 'node:fs/promises';
import { allowMissing } from '#local-api/files/allow-missing.ts';
import { writeDurableFile } from '#local-api/files/durable-file.ts';
import { bidiIsolate } from '#localization/bidi-isolate.ts';
import { revealControls } from '#localization/reveal-controls.ts';
import type { DesktopRuntime, MessageBox, Page } from '#runtime/port.ts';
import { listOf, parseFields } from '#shared/fields.ts';
import { parseWebEmbedAddress } from '#shared/previews/web-embed-address.ts';
import type { NativeTranslator } from '../../localization/native-catalog-loader.ts';
import type { AppContext } from './app-context.ts';

export interface AppTrust {
  /** Asks the user unless they have allowed exactly this before. Tells whether it has asked; fails when they refuse. */
  ensureTrusted(page: Page, context: AppContext): Promise<boolean>;
}

const MAX_TRUSTED = 500;

/** What the user has allowed to run, kept in a file. */
export function createAppTrust(
  filePath: string,
  { dialogs, windowOf }: Pick<DesktopRuntime, 'dialogs' | 'windowOf'>,
  t: NativeTranslator,
): AppTrust {
  let trusted: Promise<Set<string>> | undefined;

  async function ensureTrusted(page: Page, context: AppContext): Promise<boolean> {
    const question = describeQuestion(context, t);
    if (question === null) return false;
    const { rootPath, appPath, fingerprint } = context;
    const key = `${rootPath}:${appPath}:${fingerprint}`;
    const known = await (trusted ??= loadTrustedManifests(filePath));
    if (known.has(key)) return false;
    if ((await dialogs.ask(question, windowOf(page))) !== 0) throw new Error('App preview was cancelled.');
    known.add(key);
    const text = JSON.stringify({ trustedManifests: [...known].slice(-MAX_TRUSTED) }, null, 2);
    await writeDurableFile(filePath, text).catch((error: unknown) => {
      console.warn('Unable to persist app preview trust:', error);
    });
    return true;
  }

  return Object.freeze({ ensureTrusted });
}

async function loadTrustedManifests(filePath: string): Promise<Set<string>> {
  try {
    const { trustedManifests } = parseFields(await readFile(filePath, 'utf8').catch(allowMissing)) ?? {};
    return new Set(listOf(trustedManifests).filter((key) => typeof key === 'string'));
  } catch (error) {
    console.warn('Unable to read app preview trust store:', error);
    return new Set();
  }
}

/** Null for an app that does nothing which a website could not do. */
function describeQuestion(context: AppContext, t: NativeTranslator): MessageBox | null {
  const { manifest, launch, cwd, scripts } = context;
  const appName = shown(manifest.name);
  // Who has opened the app with a key may press it again before the question can be read.
  const box = { kind: 'question', default: 1, cancel: 1 } as const;
  const cancel = t('native.appPreview.run.cancel');

  if (launch.kind === 'existing-url') {
    // Loading a page of this machine or its network may already change something there.
    if (parseWebEmbedAddress(launch.url) !== null) return null;
    return {
      ...box,
      buttons: [t('native.appPreview.open.confirm'), cancel],
      message: t('native.appPreview.open.message', { appName }),
      detail: [
        t('native.appPreview.open.security'),
        '',
        t('native.appPreview.open.address', { address: shown(launch.url) }),
      ].join('\n'),
    };
  }
  if (launch.kind === 'static-file') return null;

  const variables = Object.entries(launch.env).map(([name, value]) => `${name}=${value}`);
  const permissions = manifest.permissions.workspace.join(', ');
  return {
    ...box,
    buttons: [t('native.appPreview.run.confirm'), cancel],
    message: t('native.appPreview.run.message', { appName }),
    detail: [
      t('native.appPreview.run.intro'),
      t('native.appPreview.run.security'),
      '',
      t('native.appPreview.run.command', { command: shown(formatCommand(launch.command)) }),
      ...scripts.flatMap(({ name, text }) =>
        text === null ? [] : t('native.appPreview.run.script', { name: shown(name), script: shown(text) }),
      ),
      ...variables.map((variable) => t('native.appPreview.run.variable', { variable: shown(variable) })),
      t('native.appPreview.run.workingDirectory', { directory: shown(cwd || '.') }),
      ...(permissions === ''
        ? []
        : [t('native.appPreview.run.permissions', { permissions: `workspace: ${permissions}` })]),
    ].join('\n'),
  };
}

/** As people would type it. */
export function formatCommand(command: readonly string[]): string {
  return command.map((part) => (/\s/.test(part) ? JSON.stringify(part) : part)).join(' ');
}

/** As it is: nothing in it is hidden, turned around or takes the place of another line. */
function shown(text: string): string {
  return bidiIsolate(revealControls(text.replaceAll('\n', '\u23ce')));
}
