/*
 * Pins down how typed form values become the stored config of an automation, which values are
 * refused, and how folder paths are written. The builder tests share one provider and one stored
 * config; the validators run through tables of input and expected result.
 */
import { expect, test } from 'vitest';
import {
  buildAutomationConnectionConfig,
  findAutomationValueFault,
  normalizeAutomationPath,
} from './automation-config.ts';
import type { AutomationProvider } from './automation-questions.ts';

const field = { label: '', required: false, options: [], placeholder: '', hint: '' };
const notion: AutomationProvider = {
  provider: 'notion',
  display_name: 'Notion',
  category: 'datasource',
  icon_url: '',
  auth: 'oauth',
  fields: [
    { ...field, key: 'depth', type: 'number' },
    { ...field, key: 'title', type: 'text' },
  ],
};
/**
 * `unknown_to_the_form` has no entry in the provider's fields, so it shows whether foreign options
 * survive.
 */
const baseConfig = {
  source: { provider: 'notion', resource_id: 'db-1', workspace: 'w' },
  options: { depth: 2, title: 'old', unknown_to_the_form: 'stays' },
};

test('a change of one setting leaves all others, also those that the form does not know', () => {
  // Text is trimmed only to see whether it is blank: ' 42 ' goes through `Number` and becomes 42,
  // while the blank title removes the stored 'old'.
  const configValues = { depth: ' 42 ', title: ' ' };
  expect(buildAutomationConnectionConfig({ provider: notion, configValues, baseConfig })).toEqual({
    source: baseConfig.source,
    options: { depth: 42, unknown_to_the_form: 'stays' },
  });
});

test('a new automation copies what is chosen, a web page, or all', () => {
  const build = (change: object) =>
    buildAutomationConnectionConfig({ provider: notion, configValues: {}, baseConfig: null, ...change });
  // The empty name falls back to the id 'p', and the empty address and metadata are left out of
  // the result.
  const source = { resourceId: 'p', resourceName: '', resourceUrl: '', resourceType: 'page', metadata: {} };
  expect(build({ source, configValues: { title: ' a ' } })).toEqual({
    source: { provider: 'notion', resource_type: 'page', resource_id: 'p', resource_name: 'p' },
    options: { title: ' a ' },
  });
  // Null chooses everything, so the provider itself stands in as the resource.
  expect(build({ source: null })).toMatchObject({
    source: { resource_id: 'notion', resource_name: 'Notion' },
  });
  const address = 'https://example.test/';
  // The leading space must go, and the address must land in the source while `options` stays
  // empty.
  const page = { provider: { ...notion, provider: 'url' }, configValues: { resource_url: ` ${address}` } };
  expect(build(page)).toEqual({
    source: {
      provider: 'url',
      resource_type: 'web_page',
      resource_id: address,
      resource_name: address,
      resource_url: address,
    },
    options: {},
  });
});

// `Number` would read '0x10' as 16, so the pattern has to refuse it first. The script address
// parses as a URL and fails on its protocol alone.
test.each([
  ['number', '1,5', 'number'],
  ['number', '0x10', 'number'],
  ['number', '-1.5', null],
  ['url', 'javascript:alert(1)', 'address'],
  ['url', 'https://example.test', null],
  ['text', ' ', 'needed'],
])('a field for a %s with %j: %s', (type, text, fault) => {
  expect(findAutomationValueFault({ type, required: true }, text)).toBe(fault);
});

// A '..' is refused wherever it stands and never resolved, whereas blank names and '.' are
// dropped.
test.each([
  ['Notes', 'Notes'],
  [' ', ''],
  ['/Plans//./Notes/', 'Plans/Notes'],
  ['Plans\\Notes', 'Plans/Notes'],
  ['Plans/../..', null],
])('the folder %j is %j', (typed, path) => {
  expect(normalizeAutomationPath(typed)).toBe(path);
});
