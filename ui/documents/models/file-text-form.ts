import { invertedEffects } from '@codemirror/commands';
import {
  RangeSet,
  RangeSetBuilder,
  RangeValue,
  StateEffect,
  StateField,
  Text,
  type Range,
} from '@codemirror/state';

/*
 * An editor knows lines, a file knows bytes: it may begin with a byte-order mark, and its lines may end in CR LF, some
 * even in another way than the others. The form remembers that, so that a save changes nothing that the user has not.
 */

export interface FileTextForm {
  readonly mark: string;
  /** Ends most of the lines, and every new one. */
  readonly lineEnding: string;
  /** The line breaks that are written in another way. */
  readonly exceptions: RangeSet<LineEnding>;
}

class LineEnding extends RangeValue {
  readonly text: string;
  // It goes with its line break, and takes up nothing that is put in beside it.
  override startSide = 1;
  override endSide = -1;

  constructor(text: string) {
    super();
    this.text = text;
  }

  override eq(other: RangeValue): boolean {
    return other instanceof LineEnding && other.text === this.text;
  }
}

const BYTE_ORDER_MARK = '\uFEFF';
const LINE_BREAK = /\r\n?|\n/g;
const PLAIN: FileTextForm = { mark: '', lineEnding: '\n', exceptions: RangeSet.empty };

export const setFileTextForm = StateEffect.define<FileTextForm>();

/** Of line breaks that undo brings back into one place. */
interface ReturnedLineEndings {
  readonly from: number;
  /** Their positions count from there. */
  readonly endings: readonly Range<LineEnding>[];
}

const returnLineEndings = StateEffect.define<ReturnedLineEndings>({
  // The history also maps it through changes of the text that lacks them, which may end before they began.
  map: ({ from, endings }, changes) => ({
    from: changes.mapPos(Math.min(from, changes.length), 1),
    endings,
  }),
});

export const fileTextForm = StateField.define<FileTextForm>({
  create: () => PLAIN,
  update(form, { changes, docChanged, effects, newDoc }) {
    const next = effects.findLast((effect) => effect.is(setFileTextForm));
    if (next) return next.value;
    const returned = effects.flatMap((effect) => (effect.is(returnLineEndings) ? [effect.value] : []));
    if (!docChanged || form.exceptions.size + returned.length === 0) return form;
    const add = returned
      .flatMap(({ from: start, endings }) =>
        endings.map(({ from, to, value }) => value.range(start + from, start + to)),
      )
      // After changes of others, their place may be a guess. Behind the end of the text, it would break all that follows.
      .filter(({ from, to }) => newDoc.sliceString(from, to) === '\n');
    return { ...form, exceptions: form.exceptions.map(changes).update({ add, sort: true }) };
  },
  provide: (field) =>
    invertedEffects.of(({ startState, changes }) => {
      const { exceptions } = startState.field(field);
      // Where the user has put something else in its place, the step that did so knows the line break.
      const isThere = (from: number, to: number): boolean => startState.sliceDoc(from, to) === '\n';
      const returned: StateEffect<ReturnedLineEndings>[] = [];
      changes.iterChangedRanges((from, to) => {
        const endings: Range<LineEnding>[] = [];
        exceptions.between(from, to, (start, end, ending) => {
          if (from <= start && end <= to && isThere(start, end))
            endings.push(ending.range(start - from, end - from));
        });
        if (endings.length > 0) returned.push(returnLineEndings.of({ from, endings }));
      });
      return returned;
    }),
});

export function readFileText(content: string): { readonly text: Text; readonly form: FileTextForm } {
  const mark = content.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : '';
  const written = content.slice(mark.length);
  if (!written.includes('\r')) return { text: Text.of(written.split('\n')), form: { ...PLAIN, mark } };

  const lines = written.split(LINE_BREAK);
  const endings = written.match(LINE_BREAK) ?? [];
  const count = (ending: string): number => endings.filter((each) => each === ending).length;
  const [lineEnding = '\n'] = ['\n', '\r\n', '\r'].toSorted((one, other) => count(other) - count(one));
  const exceptions = new RangeSetBuilder<LineEnding>();
  let position = 0;
  for (const [index, ending] of endings.entries()) {
    position += lines[index]!.length;
    if (ending !== lineEnding) exceptions.add(position, position + 1, new LineEnding(ending));
    position += 1;
  }
  return { text: Text.of(lines), form: { mark, lineEnding, exceptions: exceptions.finish() } };
}

export function writeFileText(text: Text, { mark, lineEnding, exceptions }: FileTextForm): string {
  let written = mark;
  let position = 0;
  for (const exception = exceptions.iter(); exception.value; exception.next()) {
    const { from, to, value } = exception;
    // The user has put something else in its place, or it was there already when undo brought it back.
    if (text.sliceString(from, to) !== '\n' || from < position) continue;
    written += text.sliceString(position, from, lineEnding) + value.text;
    position = to;
  }
  return written + text.sliceString(position, text.length, lineEnding);
}
