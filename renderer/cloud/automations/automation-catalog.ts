import { supportsCloudAutomationOauth, type AutomationProvider } from './automation-questions.ts';

/** Those that the catalogue describes, the most wanted first. */
const AUTOMATION_TEMPLATES = [
  'notion',
  'google_drive',
  'gmail',
  'url',
  'github',
  'linear',
  'google_sheets',
  'google_docs',
  'airtable',
  'google_calendar',
  'google_search_console',
] as const;

export type AutomationTemplateId = (typeof AUTOMATION_TEMPLATES)[number];

interface AutomationTemplate {
  readonly provider: AutomationProvider;
  /** Null for a service that this version does not know. */
  readonly template: AutomationTemplateId | null;
}

/** All that the cloud can copy from. */
export function mergeAutomationProviderCatalog(
  providers: readonly AutomationProvider[],
): readonly AutomationTemplate[] {
  const rankOf = ({ template }: AutomationTemplate): number =>
    template === null ? AUTOMATION_TEMPLATES.length : AUTOMATION_TEMPLATES.indexOf(template);
  return providers
    .filter(({ category }) => category === 'datasource')
    .map((provider) => ({
      provider,
      template: AUTOMATION_TEMPLATES.find((known) => known === provider.provider) ?? null,
    }))
    .toSorted((a, b) => rankOf(a) - rankOf(b) || a.provider.provider.localeCompare(b.provider.provider));
}

/** Whether the user connects an account in the browser first. */
export function needsAutomationAccount({ provider, auth }: AutomationProvider): boolean {
  return auth !== 'none' && supportsCloudAutomationOauth(provider);
}

/** Also where the service no longer lists it. */
export function findAutomationProviderName(
  provider: string,
  providers: readonly AutomationProvider[] | null,
): string {
  const known = providers?.find((one) => one.provider === provider);
  return known?.display_name ?? provider.replaceAll(/[-_]/g, ' ');
}
