/*
 * Renders a small component that prints what the lease hook returns, then changes its props to see
 * when an address is replaced or given up. The port numbers its addresses, so the text on the page
 * tells which one is in use.
 */
import type { ReactNode } from 'react';
import { expect, test, vi } from 'vitest';
import type { DataPort } from '../../core/data-port.ts';
import { createWorkspaceContentChange } from '../../core/workspace-content-change.ts';
import { render } from '../../fixtures/render.tsx';
import { getEditorStorageIdentity } from './editor-storage-identity.ts';
import { revokeFileResources, settleFileResourceReleases } from './file-resource-pool.ts';
import { useFileResourceLease } from './use-file-resource-lease.ts';

test('a component has the newest address of its file, and hands all of them back', async () => {
  const given: string[] = [];
  const revoked: string[] = [];
  const dataPort: DataPort = {
    listChildren: async () => [],
    // The name is built before the push, so numbers start at 0; push returns the new length, hence
    // the minus one.
    getFileUrl: async (path) => given[given.push(`${path}#${given.length}`) - 1]!,
    revokeFileUrl: async (url) => void revoked.push(url),
  };
  function Picture({ path, sequence }: { readonly path: string; readonly sequence?: number }): ReactNode {
    const change = sequence ? createWorkspaceContentChange({ sequence, paths: ['a.png'] }) : null;
    const lease = useFileResourceLease({ dataPort, enabled: path !== '', path, refresh: change });
    // Empty parts still leave their spaces, which is why the error below follows "-" after two.
    return [lease.fileUrl ?? '-', lease.fileUrlLoading ? 'loading' : '', lease.fileUrlError].join(' ').trim();
  }
  const shown = () => document.body.textContent;
  const redraw = render(<Picture path="" />);
  expect(shown()).toBe('-');
  redraw(<Picture path="a.png" />);
  expect(shown()).toBe('- loading');
  await vi.waitFor(() => expect(shown()).toBe('a.png#0'));
  redraw(<Picture path="a.png" sequence={1} />);
  await vi.waitFor(() => expect(shown()).toBe('a.png#1'));
  redraw(<Picture path="b.png" sequence={1} />);
  // The address of a.png must not be shown for b.png, not even while loading.
  expect(shown()).toBe('- loading');
  await vi.waitFor(() => expect(shown()).toBe('b.png#2'));
  revokeFileResources(getEditorStorageIdentity(dataPort));
  await vi.waitFor(() => expect(shown()).toBe('-  The resource is no longer available.'));
  redraw(<Picture path="" />);
  await settleFileResourceReleases();
  // given is already in sorted order, and equality rules out a second handing back.
  expect(revoked.toSorted()).toEqual(given);
});
