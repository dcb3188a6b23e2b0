/*
 * Checks with one stored text that the string 'true', an unknown name and a stored automatic
 * commit switch nothing on, while the built-in agent is on regardless.
 */
import { expect, test } from 'vitest';
import { parseExperimentalSettings } from './experimental-settings.ts';

test('only a stored true switches an experiment on, and never the automatic commits', () => {
  const stored = {
    enableViewerPlugins: 'true',
    enableNotionImport: true,
    enableGitAutoCommit: true,
    old: true,
  };
  const on = Object.entries(parseExperimentalSettings(JSON.stringify(stored))).filter(([, value]) => value);
  expect(on.map(([name]) => name)).toEqual(['enableNotionImport', 'enableBuiltInAgent']);
});
