import { expect, test } from 'vitest';
import type { CapabilityPrincipal } from '../contract/principal.ts';
import { allowsLocalActiveHtml, createDocumentTrustContext } from './trust-policy.ts';

const principal = { workspaceId: 'w', documentPath: 'a.md' } as CapabilityPrincipal;
const explicitGrants = ['local-active-html'] as const;

test.each([
  [{ workspaceId: 'w', documentPath: 'a.md', explicitGrants }, true],
  [{ workspaceId: 'w', documentPath: '', explicitGrants }, true],
  [{ workspaceId: 'w', documentPath: 'b.md', explicitGrants }, false],
  [{ workspaceId: 'v', documentPath: 'a.md', explicitGrants }, false],
  [{ workspaceId: 'w', documentPath: 'a.md', explicitGrants: ['remote-asset'] }, false],
  [{ workspaceId: 'w', documentPath: 'a.md', provenance: 'local-workspace' }, false],
] as const)('scripts run only in the very document that was allowed them: %j', (context, isAllowed) => {
  expect(allowsLocalActiveHtml(createDocumentTrustContext(context), principal)).toBe(isAllowed);
});
