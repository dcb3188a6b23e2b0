import { clamp } from '../../../core/clamp.ts';
import { DEFAULT_VIEW } from './source-workbook.ts';
import type { SpreadsheetView } from './workbook-model.ts';

/** The kinds of records that are read. Each begins with its kind and its length. */
const RECORD = { begin: 0x0809, end: 0x000a, window: 0x023e, pane: 0x0041, zoom: 0x00a0, selection: 0x001d };
const HEADER_BYTES = 4;
/** Bits of a window. */
const WINDOW = { gridLines: 0x02, frozen: 0x08, rightToLeft: 0x40 };

/** How the sheets of a workbook from before 2007 were last looked at, in their order. */
export function readBinaryViews(records: Uint8Array): readonly SpreadsheetView[] {
  const data = new DataView(records.buffer, records.byteOffset, records.byteLength);
  const views: SpreadsheetView[] = [];
  let depth = 0;
  let isFrozen = false;
  for (let at = 0; at + HEADER_BYTES <= data.byteLength;) {
    const kind = data.getUint16(at, true);
    const start = at + HEADER_BYTES;
    at = start + data.getUint16(at + 2, true);
    if (at > data.byteLength) break;
    if (kind === RECORD.begin) {
      depth += 1; // charts lie inside a sheet
      if (depth === 1) views.push(DEFAULT_VIEW);
    }
    if (kind === RECORD.end) depth -= 1;
    if (depth !== 1) continue;
    const read = (offset: number) => data.getUint16(start + offset, true);
    const change = (changes: Partial<SpreadsheetView>) => views.push({ ...views.pop()!, ...changes });
    if (kind === RECORD.window) {
      const bits = read(0);
      isFrozen = (bits & WINDOW.frozen) !== 0;
      change({
        showGridLines: (bits & WINDOW.gridLines) !== 0,
        rightToLeft: (bits & WINDOW.rightToLeft) !== 0,
      });
    }
    if (kind === RECORD.pane && isFrozen) change({ frozenColumns: read(0), frozenRows: read(2) });
    if (kind === RECORD.zoom) change({ displayScale: clamp(read(0) / (read(2) || 1), 0.1, 4) });
    if (kind === RECORD.selection && !views.at(-1)!.initialSelection) {
      change({ initialSelection: { rowIndex: read(1), columnIndex: read(3) } });
    }
  }
  return views.slice(1); // what belongs to all sheets comes before them
}
