import { memo, useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { showFieldText } from '../../kit/controls/field-text.ts';

interface CsvCellEditorProps {
  readonly text: string;
  readonly label: string;
  /** From 0, a header included. */
  readonly rowIndex: number;
  readonly columnIndex: number;
  readonly readOnly: boolean;
}

/**
 * The field of one cell. It may hold several lines, of which it shows one at a time: a field for one line would glue them
 * together. The table listens to what happens in it.
 */
export const CsvCellEditor = memo(
  ({ text, label, rowIndex, columnIndex, readOnly }: CsvCellEditorProps): ReactNode => {
    const field = useRef<HTMLTextAreaElement>(null);
    const [firstText] = useState(text);
    useLayoutEffect(() => showFieldText(field.current!, text), [text]);
    return (
      <textarea
        ref={field}
        className="csv-table-editor__cell-input"
        rows={1}
        defaultValue={firstText}
        aria-label={label}
        aria-haspopup={readOnly ? undefined : 'menu'}
        readOnly={readOnly}
        spellCheck={false}
        data-csv-row={rowIndex}
        data-csv-column={columnIndex}
      />
    );
  },
);
