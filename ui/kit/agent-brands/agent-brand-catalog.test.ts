/*
 * Checks how a description becomes a brand: a known id, present or former, wins first, then the
 * icon key, then whole words in catalog order, so 'Claude and Cursor' gives claude.
 */
import { expect, test } from 'vitest';
import { resolveAgentBrand } from './agent-brand-catalog.ts';

test.each([
  [{ id: 'CLAUDE' }, 'claude'],
  [{ id: 'workspace-agent' }, 'built-in-agent'],
  [{ id: 'WorkBuddy-China' }, 'workbuddy'],
  [{ id: 'claude-code' }, 'claude'],
  [{ id: 'unknown', iconKey: 'anthropic' }, 'claude'],
  [{ label: 'OpenAI Codex' }, 'codex'],
  [{ label: 'Claude and Cursor' }, 'claude'],
  [{ label: 'Pi' }, 'pi'],
  [{ label: 'api' }, undefined], // only whole words count
  [{ id: 'constructor' }, undefined],
])('%j is %s', (descriptor, id) => {
  expect(resolveAgentBrand(descriptor)?.id).toBe(id);
});
