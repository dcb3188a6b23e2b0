/*
 * Renders a list of 10,000 rows in a browser and checks that few of them are mounted, that a new
 * active index scrolls just far enough, and that the list takes the focus when the focused row
 * goes.
 */
import { useState, type ReactNode } from 'react';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from '../../fixtures/render.tsx';
import '../styles/index.css';
import { SidebarRow } from './sidebar.tsx';
import { VirtualSidebarList } from './virtual-sidebar-list.tsx';

const items = Array.from({ length: 10_000 }, (_, index) => `Row ${index}`);

function TestList({ activeIndex }: { readonly activeIndex: number | null }): ReactNode {
  // Only a click sets this; `activeIndex` moves the list but marks no row.
  const [chosen, setChosen] = useState('');
  return (
    <div style={{ display: 'grid', height: 340 }}>
      <VirtualSidebarList
        ariaLabel="Rows"
        items={items}
        rowSize={34}
        activeIndex={activeIndex}
        getKey={(item) => item}
        renderRow={(item) => (
          <SidebarRow label={item} active={item === chosen} onClick={() => setChosen(item)} />
        )}
      />
    </div>
  );
}

test('a long list mounts the rows in view, and keeps the active one there', async () => {
  const draw = render(<TestList activeIndex={null} />);
  const list = page.getByRole('list', { name: 'Rows' }).element() as HTMLElement;
  expect(list.scrollHeight).toBe(340_000);
  // 170,000 / 34 = 5000, so Row 5000 comes to the top.
  list.scrollTop = 170_000;
  await expect.element(page.getByRole('button', { name: 'Row 5000' })).toBeVisible();
  expect(page.getByRole('listitem').elements().length).toBeLessThan(40);

  draw(<TestList activeIndex={50} />);
  // Row 50 lies above the view, so it is aligned with the top edge.
  expect(list.scrollTop).toBe(50 * 34);
  draw(<TestList activeIndex={70} />);
  // The view now holds rows 50 to 59. Row 70 lies below and ends at 71 * 34 = 2414, so the list
  // scrolls to 2414 - 340 = 2074.
  expect(list.scrollTop).toBe(71 * 34 - 340);
  const row = page.getByRole('button', { name: 'Row 70' });
  await row.click();
  expect(row.element().getAttribute('aria-current')).toBe('page');
  await vi.waitFor(() => expect(row.element().getBoundingClientRect().height).toBe(32));

  list.scrollTop = 0; // with the focused row out of the document, keys still scroll the list
  await vi.waitFor(() => expect(document.activeElement).toBe(list));
});
