/*
 * Derives the ids of messages from the types of the English JSON files, so that a misspelt id
 * fails in the type check. The imports are of types and leave nothing to load at run time.
 */
import type native from '../locales/native/en.json';
import type agent from '../locales/renderer/en/agent.json';
import type automation from '../locales/renderer/en/automation.json';
import type cloud from '../locales/renderer/en/cloud.json';
import type common from '../locales/renderer/en/common.json';
import type onboarding from '../locales/renderer/en/onboarding.json';
import type plugins from '../locales/renderer/en/plugins.json';
import type sharedUi from '../locales/renderer/en/shared-ui.json';
import type editor from '../locales/renderer/en/editor.json';
import type workspace from '../locales/renderer/en/workspace.json';
import type settings from '../locales/renderer/en/settings.json';
import type sourceControl from '../locales/renderer/en/source-control.json';
import type shell from '../locales/renderer/en/shell.json';
import type terminal from '../locales/renderer/en/terminal.json';
import type updates from '../locales/renderer/en/updates.json';

/** One entry for each file in locales/renderer/en. */
interface PageCatalogs {
  /**
   * Each name must be the file name without its ending, since mergeCatalogNamespaces builds the
   * ids at run time from that. A new file needs an import and an entry here, or its ids are not
   * part of PageMessageId.
   */
  agent: typeof agent;
  automation: typeof automation;
  cloud: typeof cloud;
  common: typeof common;
  onboarding: typeof onboarding;
  plugins: typeof plugins;
  'shared-ui': typeof sharedUi;
  editor: typeof editor;
  workspace: typeof workspace;
  settings: typeof settings;
  'source-control': typeof sourceControl;
  shell: typeof shell;
  terminal: typeof terminal;
  updates: typeof updates;
}

/** The messages of the page: file name, dot, key in the file. */
export type PageMessageId = {
  /**
   * The key "action.close" under common gives "common.action.close". The index after the closing
   * brace turns this object of ids into one union, and Extract leaves out keys that are no
   * strings.
   */
  [Namespace in keyof PageCatalogs]: `${Namespace}.${Extract<keyof PageCatalogs[Namespace], string>}`;
}[keyof PageCatalogs];

/** The messages of menus, dialogs and other texts of the main process. */
export type NativeMessageId = keyof typeof native;
