/*
 * Draws a small table with the real find hook and drives its adapter the way a find bar would. The
 * context hands the adapter to a mock, so the test can call it directly and read back the results,
 * marks and focus. Each redraw with other rows makes the hook search again with the same query.
 */
import { useRef, type ReactNode } from 'react';
import { expect, test, vi } from 'vitest';
import { render } from '../../fixtures/render.tsx';
import { EditorFindRegistrationContext, useRegisterEditorFindAdapter } from '../find/editor-find-context.tsx';
import type { EditorFindAdapter } from '../find/editor-find-contract.ts';
import { useCsvFindAdapter } from './use-csv-find-adapter.ts';

interface TableProps {
  readonly rows: readonly { readonly id: string; readonly cells: readonly string[] }[];
}

/** Marks every match with a dot, and the current one with a star. */
function Table({ rows }: TableProps): ReactNode {
  const table = useRef<HTMLTableElement>(null);
  const { adapter, currentMatch, isMatch } = useCsvFindAdapter({ rows }, table);
  useRegisterEditorFindAdapter(adapter);
  const mark = (rowIndex: number, columnIndex: number): string => {
    if (currentMatch?.rowIndex === rowIndex && currentMatch.columnIndex === columnIndex) return '*';
    return isMatch?.(rows[rowIndex]!.cells[columnIndex]!) ? '.' : '';
  };
  return (
    <table ref={table}>
      <tbody>
        {rows.map(({ id, cells }, rowIndex) => (
          <tr key={id}>
            {cells.map((cell, columnIndex) => (
              <td key={cell}>
                {mark(rowIndex, columnIndex)}
                <textarea data-csv-row={rowIndex} data-csv-column={columnIndex} defaultValue={cell} />
              </td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  );
}

/**
 * An unmarked cell gets no text node, so its first child is the textarea, which has no data and
 * counts as empty.
 */
const marks = () =>
  [...document.querySelectorAll('td')].map(({ firstChild }) => (firstChild as Text).data ?? '').join('|');

test('finds cells row by row, and goes on when the table changes', async () => {
  // Both setQuery and move scroll to the match through revealInput, and a DOM without layout may
  // lack this method.
  Element.prototype.scrollIntoView = vi.fn();
  const register = vi.fn<(adapter: EditorFindAdapter) => () => void>(() => () => {});
  const draw = (...rows: readonly (readonly string[])[]) => (
    <EditorFindRegistrationContext value={register}>
      <Table rows={rows.map((cells) => ({ id: cells.join(), cells }))} />
    </EditorFindRegistrationContext>
  );
  const redraw = render(draw(['Rose', 'red'], ['Primrose', 'RED rose']));
  await vi.waitFor(() => expect(register).toHaveBeenCalledOnce());
  const find = register.mock.calls[0]![0];
  expect(find.setQuery('ROSE')).toEqual({ current: 1, total: 3 });
  // Going back from the first of three wraps round: (0 - 1 + 3) % 3 is 2, told as 3.
  expect(find.move('previous')).toEqual({ current: 3, total: 3 });
  await vi.waitFor(() => expect(marks()).toBe('.||.|*'));
  find.focusEditor();
  expect(document.activeElement).toHaveProperty('value', 'RED rose');

  // Row ids are the joined cells, so the current row is known again although its index goes from 1
  // to 2.
  redraw(draw(['new rose', ''], ['Rose', 'red'], ['Primrose', 'RED rose']));
  expect(marks()).toBe('.||.||.|*');

  const told = vi.fn();
  find.subscribe!(told);
  // The current row is gone and index 3 is past the end, so the search falls back to the first
  // match.
  redraw(draw(['a rose', 'b']));
  expect(marks()).toBe('*|');
  expect(told).toHaveBeenLastCalledWith({ current: 1, total: 1 });
  find.clear();
  await vi.waitFor(() => expect(marks()).toBe('|'));
  find.focusEditor();
  expect(document.activeElement).toHaveProperty('value', 'a rose');
});
