/*
 * Turns the stored text into a frozen set of booleans: one for each name in `SWITCHES`, and two
 * that the text cannot influence.
 */
import { parseFields } from '#shared/fields.ts';

/** Features that are off until the user asks for them. */
const SWITCHES = [
  'enableAirtableImport',
  'enableAssetLibraryHome',
  'enableCloudAutomation',
  'enableCloudWorkspace',
  'enableEditorSaveStatus',
  'enableFirstProjectStarter',
  'enableGoogleDriveImport',
  'enableMarkdownBlockDrag',
  'enableMarkdownHeadingOutline',
  'enableMultiRootWorkspaces',
  'enableNotionImport',
  'enableObsidianImport',
  'enableZodirAdozFiles',
  'enableProjectSwitcherRail',
  'enableViewerPlugins',
] as const;

export type ExperimentalSettings = Readonly<Record<(typeof SWITCHES)[number], boolean>> & {
  readonly enableBuiltInAgent: boolean;
  /** Lasts only as long as the page. */
  readonly enableGitAutoCommit: boolean;
};

export function parseExperimentalSettings(text: string | null | undefined): ExperimentalSettings {
  // A text without readable fields counts as an empty object, which leaves the listed switches
  // off.
  const stored = parseFields(text) ?? {};
  // Looking up the known names drops whatever else is stored, and the strict comparison keeps a
  // switch off for 'true' or 1.
  const switches = Object.fromEntries(SWITCHES.map((name) => [name, stored[name] === true]));
  return Object.freeze({
    ...(switches as Record<(typeof SWITCHES)[number], boolean>),
    enableBuiltInAgent: true,
    enableGitAutoCommit: false,
  });
}
