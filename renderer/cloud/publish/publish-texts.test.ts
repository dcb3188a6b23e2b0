/*
 * Checks the description of a publishing with and without a project id; the formatter returns the
 * message id itself, so no translation is involved.
 */
import { expect, test } from 'vitest';
import type { CloudInitializationState } from '#shared/cloud/cloud-publishing.ts';
import { formatCloudPublishDescription } from './publish-texts.ts';

test.each([
  [null, 'cloud.message.project-publish-create-failed'],
  ['p1', 'cloud.initialize.emptyProjectDescription'],
])('nobody hears that a project is in the cloud before it is: %s', (projectId, text) => {
  const state = { projectId, cleanup: 'none', projectName: 'Garden', selectedSourceBranch: 'main' };
  expect(formatCloudPublishDescription(state as CloudInitializationState, (id) => id)).toBe(text);
});
