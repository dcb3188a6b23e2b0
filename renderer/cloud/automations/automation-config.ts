import { fieldsOf, type Fields } from '#shared/fields.ts';
import { textOf } from '../answers/cloud-records.ts';
import {
  valueTextOf,
  type AutomationField,
  type AutomationProvider,
  type AutomationResource,
} from './automation-questions.ts';

/** What an automation copies. */
export interface AutomationSourceSelection {
  readonly resourceId: string;
  readonly resourceName: string;
  readonly resourceUrl: string;
  /** `manual` when it was typed. */
  readonly resourceType: string;
  readonly metadata: Fields;
}

/** What has been typed, by the key of the field. */
export type AutomationConfigValues = Readonly<Record<string, string>>;

const WEB_PAGE_PROVIDER = 'url';
/** Where the address of a web page stands among the typed values. It is the source, and no option. */
const ADDRESS_KEY = 'resource_url';

export const isWebPage = (provider: string): boolean => provider === WEB_PAGE_PROVIDER;

/** The fields of a form. One for a web page asks for its address, whatever the service says. */
export function listAutomationFields({ provider, fields }: AutomationProvider): readonly AutomationField[] {
  if (!isWebPage(provider)) return fields;
  const given = fields.find(({ key }) => key === ADDRESS_KEY);
  const address = { key: ADDRESS_KEY, label: '', options: [], placeholder: 'https://…', hint: '', ...given };
  return [{ ...address, type: 'url', required: true }, ...fields.filter((field) => field !== given)];
}

export function selectAutomationResource(resource: AutomationResource): AutomationSourceSelection {
  const { id, name, url, type, metadata } = resource;
  return { resourceId: id, resourceName: name, resourceUrl: url, resourceType: type || 'manual', metadata };
}

/** Null where nothing in particular is copied. */
export function readAutomationSource(config: Fields): AutomationSourceSelection | null {
  const source = fieldsOf(config['source']);
  const resourceId = textOf(source, 'resource_id');
  if (resourceId === '') return null;
  return {
    resourceId,
    resourceName: textOf(source, 'resource_name'),
    resourceUrl: textOf(source, 'resource_url'),
    resourceType: textOf(source, 'resource_type') || 'manual',
    metadata: fieldsOf(source['metadata']),
  };
}

export function readAutomationConfigValues(
  fields: readonly AutomationField[],
  config: Fields,
): AutomationConfigValues {
  const options = fieldsOf(config['options']);
  return Object.fromEntries(
    fields.map(({ key }) => {
      const value = key === ADDRESS_KEY ? fieldsOf(config['source'])[ADDRESS_KEY] : options[key];
      return [key, valueTextOf(value)];
    }),
  );
}

interface AutomationConfigChange {
  readonly provider: AutomationProvider;
  /** Only what has been typed. */
  readonly configValues: AutomationConfigValues;
  /** Undefined leaves the one that there is. */
  readonly source?: AutomationSourceSelection | null | undefined;
  /** Null for a new automation. */
  readonly baseConfig: Fields | null;
}

/** What the service keeps of an automation. All that this form doesn't know stays. */
export function buildAutomationConnectionConfig(change: AutomationConfigChange): Fields {
  const { provider, configValues, baseConfig } = change;
  const options = { ...fieldsOf(baseConfig?.['options']) };
  for (const [key, text] of Object.entries(configValues)) {
    if (key === ADDRESS_KEY) continue;
    const type = provider.fields.find((field) => field.key === key)?.type;
    if (text.trim() === '') delete options[key];
    else options[key] = type === 'number' ? Number(text) : text;
  }
  return { ...baseConfig, source: buildSource(change), options };
}

function buildSource({ provider, configValues, source, baseConfig }: AutomationConfigChange): unknown {
  const address = configValues[ADDRESS_KEY]?.trim();
  const stored = baseConfig?.['source'];
  if (isWebPage(provider.provider) && (address !== undefined || !stored)) {
    const names = { resource_id: address ?? '', resource_name: address ?? '', resource_url: address ?? '' };
    return { provider: provider.provider, resource_type: 'web_page', ...names };
  }
  if (source === undefined && stored) return stored;
  if (!source) {
    const whole = { resource_id: provider.provider, resource_name: provider.display_name };
    return { provider: provider.provider, resource_type: 'manual', ...whole };
  }
  return {
    provider: provider.provider,
    resource_type: source.resourceType || 'manual',
    resource_id: source.resourceId.trim(),
    resource_name: source.resourceName.trim() || source.resourceId.trim(),
    ...(source.resourceUrl.trim() !== '' && { resource_url: source.resourceUrl.trim() }),
    ...(Object.keys(source.metadata).length > 0 && { metadata: source.metadata }),
  };
}

const NUMBER = /^[+-]?\d+(?:\.\d+)?$/;

/** What is wrong with a typed value; null when nothing is. */
export function findAutomationValueFault(
  { type, required }: Pick<AutomationField, 'type' | 'required'>,
  text: string,
): 'needed' | 'number' | 'address' | null {
  const value = text.trim();
  if (value === '') return required ? 'needed' : null;
  if (type === 'number' && !NUMBER.test(value)) return 'number';
  return type === 'url' && !/^https?:$/.test(URL.parse(value)?.protocol ?? '') ? 'address' : null;
}

/** As the service writes it; null for one that leads out of the project. */
export function normalizeAutomationPath(path: string): string | null {
  const names = path.split(/[\\/]/).filter((name) => name.trim() !== '' && name !== '.');
  // oxlint-disable-next-line no-control-regex -- no folder can have them in its name
  return names.some((name) => name === '..' || /[\0-\x1f]/.test(name)) ? null : names.join('/');
}
