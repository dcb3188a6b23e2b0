/*
 * Draws the corner handle of a table and turns a pointer drag, or a choice in a small grid, into
 * numbers of rows and columns to add. A press stores the geometry in a ref, each move works out an
 * expansion from it and shows that as a preview, and the release clears the preview before it
 * passes the expansion on. A click without a drag toggles the grid instead. Both ways end in
 * expand, which closes the menu and drops an expansion of nothing.
 */
import { ArrowDownRight } from 'lucide-react';
import {
  useLayoutEffect,
  useRef,
  useState,
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
} from 'react';
import { useLocalization } from '#localization/localization-provider.tsx';
import { useInteractionFinish } from '../../kit/hooks/use-interaction-finish.ts';
import { AnchoredMenu } from '../../kit/overlays/anchored-menu.tsx';
import { getCsvTableExpansionFromDrag, type CsvTableExpansion } from './table-expansion.ts';
import { MAX_CSV_TABLE_COLUMNS, MAX_CSV_TABLE_DATA_ROWS } from './table-operations.ts';

interface CsvTableResizeControlProps {
  readonly dataRowCount: number;
  readonly columnCount: number;
  readonly rowSize: number;
  /** Gets what the table would get, while somebody drags; null when nobody does. */
  readonly onPreviewChange: (expansion: CsvTableExpansion | null) => void;
  readonly onExpand: (expansion: CsvTableExpansion) => void;
}

interface Drag {
  readonly x: number;
  readonly y: number;
  /**
   * Pixels between the table's edge and the visible edge of its scroller, measured once at the
   * press. Negative where the table reaches past that edge.
   */
  readonly room: { readonly across: number; readonly down: number };
  readonly isRtl: boolean;
  /**
   * Null until the press has moved far enough. After that it holds the latest result, and so also
   * tells that a drag is under way.
   */
  expansion: CsvTableExpansion | null;
}

/** A press that moves less is a click. */
const THRESHOLD = 8;
/**
 * Cells along each side of the picker, fewer where less may be added: with 4 columns left it shows
 * 4.
 */
const PICKER_SIZE = 6;

/** The corner of a table: dragging it outwards adds rows and columns, and a click lets people choose how many. */
export function CsvTableResizeControl(props: CsvTableResizeControlProps): ReactNode {
  const { dataRowCount, columnCount, rowSize, onPreviewChange, onExpand } = props;
  const { t } = useLocalization();
  const [isOpen, setOpen] = useState(false);
  const [preview, setPreview] = useState<CsvTableExpansion | null>(null);
  const anchor = useRef<HTMLDivElement>(null);
  // A ref, not state, since a release right after a move has to see the newest expansion without
  // waiting for a render.
  const drag = useRef<Drag | null>(null);
  // Kept apart from drag, which the release has already cleared when the click event arrives.
  const wasDragged = useRef(false);
  // Stops at zero, as a table may already exceed a limit.
  const most = {
    addedRows: Math.max(0, MAX_CSV_TABLE_DATA_ROWS - dataRowCount),
    addedColumns: Math.max(0, MAX_CSV_TABLE_COLUMNS - columnCount),
  };
  // The smallest choice in the picker is one row and one column, so both need room. The button
  // itself stays enabled with room on one side alone.
  const canPick = most.addedRows > 0 && most.addedColumns > 0;
  const describe = ({ addedRows, addedColumns }: CsvTableExpansion): string =>
    t('editor.csv.dimensions', { rows: dataRowCount + addedRows, columns: columnCount + addedColumns });

  function show(expansion: CsvTableExpansion | null): void {
    setPreview(expansion);
    onPreviewChange(expansion);
  }

  function press({ button, clientX: x, clientY: y, currentTarget, pointerId }: PointerEvent): void {
    const scroller = currentTarget.closest('.csv-table-editor__scroll');
    const table = scroller?.querySelector('table')?.getBoundingClientRect();
    if (button !== 0 || !scroller || !table) return;
    const port = scroller.getBoundingClientRect();
    const isRtl = getComputedStyle(scroller).direction === 'rtl';
    // clientWidth leaves out a scrollbar. With a left edge of 100 and a width of 600 this is 700,
    // so a table that ends at 640 has 60 pixels across.
    const right = port.left + scroller.clientWidth;
    const room = {
      across: isRtl ? table.left - port.left : right - table.right,
      down: port.top + scroller.clientHeight - table.bottom,
    };
    drag.current = { x, y, room, isRtl, expansion: null };
    wasDragged.current = false;
    // Moves and the release keep coming to the button after the pointer has left it.
    currentTarget.setPointerCapture(pointerId);
  }

  function move({ clientX, clientY }: PointerEvent): void {
    if (!drag.current) return;
    const { x, y, room, isRtl, expansion } = drag.current;
    // Outwards is positive in both directions of reading: right to left, a move from x 300 to 260
    // gives 40 across.
    const [across, down] = [isRtl ? x - clientX : clientX - x, clientY - y];
    // 5 and 6 pixels make about 7.8, still a click; 6 and 6 make about 8.5 and begin a drag. Once
    // begun, it goes on even when the pointer comes back near its start.
    if (!expansion && Math.hypot(across, down) < THRESHOLD) return;
    wasDragged.current = true;
    const next = getCsvTableExpansionFromDrag({ across, down, rowSize, room, most });
    drag.current.expansion = next;
    show(next);
  }

  /** True when something was dragged. */
  function end(isKept: boolean): boolean {
    const expansion = drag.current?.expansion;
    // Cleared before the callbacks run: the lost capture that follows a release calls end again,
    // finds nothing and cannot add the rows twice.
    drag.current = null;
    if (!expansion) return false;
    show(null);
    if (isKept) expand(expansion);
    return true;
  }
  useInteractionFinish({ finish: () => end(false) });

  function expand(expansion: CsvTableExpansion): void {
    setOpen(false);
    if (expansion.addedRows + expansion.addedColumns > 0) onExpand(expansion);
  }

  return (
    <div ref={anchor} className="csv-table-editor__resize">
      <button
        type="button"
        title={t('editor.csv.expandTableHint')}
        aria-label={t('editor.csv.expandTable')}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        disabled={most.addedRows + most.addedColumns === 0}
        onPointerDown={press}
        onPointerMove={move}
        onPointerUp={() => end(true)}
        onLostPointerCapture={() => end(false)}
        onClick={() => {
          if (!wasDragged.current && canPick) setOpen(!isOpen);
          // A click from the keyboard has no press before it to reset this, so it would be ignored
          // after a drag.
          wasDragged.current = false;
        }}
      >
        <ArrowDownRight size={12} strokeWidth={1.75} aria-hidden />
      </button>
      {preview && (
        <span className="csv-table-editor__resize-status" role="status">
          {describe(preview)}
        </span>
      )}
      <AnchoredMenu
        open={isOpen}
        anchorRef={anchor}
        role="dialog"
        ariaLabel={t('editor.csv.expandTable')}
        preferredWidth={148}
        onDismiss={() => setOpen(false)}
      >
        <ExpansionPicker
          rows={Math.min(PICKER_SIZE, most.addedRows)}
          columns={Math.min(PICKER_SIZE, most.addedColumns)}
          describe={describe}
          onPick={expand}
        />
      </AnchoredMenu>
    </div>
  );
}

interface ExpansionPickerProps {
  readonly rows: number;
  readonly columns: number;
  readonly describe: (expansion: CsvTableExpansion) => string;
  readonly onPick: (expansion: CsvTableExpansion) => void;
}

/** A small table of which each cell stands for so many rows and columns more. */
function ExpansionPicker({ rows, columns, describe, onPick }: ExpansionPickerProps): ReactNode {
  const { t, direction } = useLocalization();
  const [chosen, setChosen] = useState<CsvTableExpansion>({ addedRows: 1, addedColumns: 1 });
  const grid = useRef<HTMLDivElement>(null);
  // Focus goes to the first cell before the browser paints, so that the arrow keys work at once.
  // This relies on a grid with at least one cell.
  useLayoutEffect(() => grid.current!.querySelector('button')!.focus({ preventScroll: true }), []);
  // Right to left, further columns stand on the left, so ArrowLeft adds one there.
  const forward = direction === 'rtl' ? -1 : 1;

  function moveWithKey(event: KeyboardEvent): void {
    const [down, across] =
      { ArrowUp: [-1, 0], ArrowDown: [1, 0], ArrowLeft: [0, -forward], ArrowRight: [0, forward] }[
        event.key
      ] ?? [];
    // Other keys find no pair above and keep their usual effect.
    if (down === undefined || across === undefined) return;
    event.preventDefault();
    const addedRows = Math.max(1, Math.min(chosen.addedRows + down, rows));
    const addedColumns = Math.max(1, Math.min(chosen.addedColumns + across, columns));
    // Counts begin at 1 and children at 0: 3 rows and 2 columns are children[2].children[1].
    const cell = grid.current!.children[addedRows - 1]!.children[addedColumns - 1] as HTMLElement;
    cell.focus({ preventScroll: true }); // which chooses it
  }

  return (
    <div className="csv-table-editor__picker">
      <span role="status">{describe(chosen)}</span>
      {/* oxlint-disable-next-line jsx-a11y/interactive-supports-focus -- its cells have the focus */}
      <div ref={grid} role="grid" aria-label={t('editor.csv.expandTable')} onKeyDown={moveWithKey}>
        {Array.from({ length: rows }, (_, row) => (
          <div key={row} role="row">
            {Array.from({ length: columns }, (__, column) => {
              const expansion = { addedRows: row + 1, addedColumns: column + 1 };
              const isChosen = row + 1 === chosen.addedRows && column + 1 === chosen.addedColumns;
              // Marks the whole block up to the chosen cell: 2 rows and 3 columns mark 6 cells.
              const isInside = row < chosen.addedRows && column < chosen.addedColumns;
              return (
                <button
                  key={column}
                  type="button"
                  role="gridcell"
                  tabIndex={isChosen ? 0 : -1}
                  aria-selected={isChosen}
                  aria-label={describe(expansion)}
                  data-inside={isInside || undefined}
                  onPointerEnter={() => setChosen(expansion)}
                  onFocus={() => setChosen(expansion)}
                  onClick={() => onPick(expansion)}
                />
              );
            })}
          </div>
        ))}
      </div>
    </div>
  );
}
