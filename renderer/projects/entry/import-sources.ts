/*
 * Decides which places a project can be imported from and keeps two kinds apart: repository
 * providers, which are listed unconditionally, and applications, which appear only while their
 * experimental setting is on. One table ties an application to its setting and its instructions,
 * so the source list and the guide draw on the same entry.
 */
import type { PageMessageId } from '#localization/message-ids.ts';
import {
  REPOSITORY_PROVIDERS,
  type RepositoryProvider,
} from '#shared/projects/project-repository-address.ts';
import type { ExperimentalSettings } from '../../preferences/experimental-settings.ts';

export type AppImportId = 'notion' | 'google-drive' | 'obsidian' | 'airtable';
export type ImportSourceId = RepositoryProvider | AppImportId;

interface AppImport {
  readonly id: AppImportId;
  readonly setting: keyof ExperimentalSettings;
  readonly steps: readonly PageMessageId[];
}

/** What the user has to do in each application before its files can be opened here. */
const APP_IMPORTS: readonly AppImport[] = [
  {
    id: 'notion',
    setting: 'enableNotionImport',
    steps: [
      'onboarding.entry.import.notion.step1',
      'onboarding.entry.import.notion.step2',
      'onboarding.entry.import.notion.step3',
    ],
  },
  {
    id: 'google-drive',
    setting: 'enableGoogleDriveImport',
    steps: ['onboarding.entry.import.google-drive.step1', 'onboarding.entry.import.google-drive.step2'],
  },
  {
    id: 'obsidian',
    setting: 'enableObsidianImport',
    steps: ['onboarding.entry.import.obsidian.step1'],
  },
  {
    id: 'airtable',
    setting: 'enableAirtableImport',
    steps: ['onboarding.entry.import.airtable.step1', 'onboarding.entry.import.airtable.step2'],
  },
];

export function getVisibleImportSources(settings: ExperimentalSettings): readonly ImportSourceId[] {
  const apps = APP_IMPORTS.filter(({ setting }) => settings[setting]).map(({ id }) => id);
  // Providers come first, then applications in table order: with only enableNotionImport on,
  // 'notion' is the single entry after the providers.
  return [...(Object.keys(REPOSITORY_PROVIDERS) as RepositoryProvider[]), ...apps];
}

/**
 * The type predicate leaves callers with AppImportId in the other branch, which getAppImportSteps
 * needs.
 */
export function isRepositoryProvider(source: ImportSourceId): source is RepositoryProvider {
  return source in REPOSITORY_PROVIDERS;
}

export function getAppImportSteps(id: AppImportId): readonly PageMessageId[] {
  // An id without an entry yields an empty list instead of failing.
  return APP_IMPORTS.find((app) => app.id === id)?.steps ?? [];
}
