import { indentUnit } from '@codemirror/language';
import { StateField, Transaction, type Extension, type Text } from '@codemirror/state';

const MOST_LINES = 500;

/** What is typed is indented like what is there already, or else as is usual in files of such a name. */
export function indentLikeText(fileName: string): Extension {
  const usual = findUsualUnit(fileName);
  return StateField.define({
    create: ({ doc }) => findIndentUnit(doc, usual),
    // Whoever presses Tab twice in the first line means two steps.
    update: (unit, transaction) =>
      bringsText(transaction) ? findIndentUnit(transaction.newDoc, usual) : unit,
    provide: (unit) => indentUnit.from(unit),
  });
}

/** What is pasted, or written by others, is no typing. */
function bringsText(transaction: Transaction): boolean {
  const event = transaction.annotation(Transaction.userEvent);
  return transaction.docChanged && (event === undefined || event === 'input.paste');
}

function findUsualUnit(fileName: string): string {
  if (/^(gnu)?makefile$|\.(mk|go)$/i.test(fileName)) return '\t'; // "make" takes nothing else
  return /\.pyi?$/i.test(fileName) ? '    ' : '  ';
}

/** The step by which lines most often lie deeper than the one before. */
export function findIndentUnit(text: Text, usual = '  '): string {
  const steps = new Map<string, number>();
  let before = 0;
  for (const line of text.iterLines(1, Math.min(text.lines, MOST_LINES) + 1)) {
    const [indentation] = /^[ \t]*/.exec(line)!;
    if (indentation.length === line.length) continue; // nothing stands there
    const isTab = indentation.startsWith('\t');
    const step = isTab ? 1 : indentation.length - before;
    before = indentation.length;
    if (!isTab && (step < 2 || step > 8)) continue; // text that is lined up, or the rest of a comment
    const unit = isTab ? '\t' : ' '.repeat(step);
    steps.set(unit, (steps.get(unit) ?? 0) + 1);
  }
  const [most = usual] = [...steps].toSorted(([, one], [, other]) => other - one)[0] ?? [];
  return most;
}
