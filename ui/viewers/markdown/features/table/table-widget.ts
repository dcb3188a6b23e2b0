/*
 * Makes the editor widget for a table and estimates how high it will be before it is drawn.
 * Mounting builds one TableView, and each later table for the same block goes to its show.
 */
import { BlockWidget, type BlockKind } from '../../blocks/block-widget.ts';
import type { MarkdownTable } from '../../contract/feature-data.ts';
import type { MarkdownBlockAtomPlan } from '../../contract/plans.ts';
import './table.css';
import { ROW_HEIGHT } from './table-body.ts';
import { TableView } from './table-view.ts';

export interface ShownTable {
  readonly table: MarkdownTable;
  /** How many rows around the view are drawn; null for all. */
  readonly overscan: number | null;
}

const HEADER_HEIGHT = 64;
const LINE_HEIGHT = 20;
/** As many letters as a line of the page holds. */
const LINE_LENGTH = 100;

const tableBlock: BlockKind<ShownTable> = {
  className: 'cm-md-table-widget-wrap',
  mount(block, first) {
    const view = new TableView(block, first);
    return (next) => view.show(next);
  },
};

export function createTableWidget({
  embed: { table },
  execution,
  layout,
}: MarkdownBlockAtomPlan<'table'>): BlockWidget<ShownTable> {
  const overscan = execution.mode === 'windowed' ? execution.overscanItems : null;
  return new BlockWidget(tableBlock, { table, overscan }, table.source, layout.estimatedHeight);
}

const heights = new WeakMap<MarkdownTable, number>();

/**
 * A row adds one line for every full 200 characters of its source, so 450 characters add 2 lines,
 * that is 40. The result is kept for as long as the table object lives, which presumes that the
 * table isn't changed in place.
 */
export function estimateTableHeight(table: MarkdownTable): number {
  const known = heights.get(table);
  if (known !== undefined) return known;
  const wrapped = table.rows.reduce(
    (lines, { source }) => lines + Math.floor(source.length / LINE_LENGTH / 2),
    0,
  );
  const height = HEADER_HEIGHT + ROW_HEIGHT * table.rows.length + LINE_HEIGHT * wrapped;
  heights.set(table, height);
  return height;
}
