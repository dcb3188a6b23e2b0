/*
 * Each terminal is read twice: by the emulator of its process, which outlives every page, and by the one of the page
 * that shows it. Both must understand everything alike, and programs must get one answer to what they ask.
 */

/**
 * The options that both emulators have; both count widths by Unicode 11. Line feeds stay as they are: the system adds
 * the carriage return unless a program, such as an editor, has said that it wants none.
 */
export const TERMINAL_EMULATION = Object.freeze({ allowProposedApi: true, scrollback: 6_000 });

/**
 * Returns when the text has been read. The emulator's own `write` only begins a few milliseconds later, which is long
 * for a typed letter, and for each part of a long log.
 */
export function writeAtOnce(terminal: object, text: string): void {
  // oxlint-disable-next-line no-underscore-dangle -- the emulator's name
  (terminal as { readonly _core: { writeSync(text: string): void } })._core.writeSync(text);
}

interface Disposable {
  dispose(): void;
}
interface FunctionIdentifier {
  readonly prefix?: string;
  readonly intermediates?: string;
  readonly final: string;
}
interface QueryingTerminal {
  readonly parser: {
    registerCsiHandler(id: FunctionIdentifier, handler: () => boolean): Disposable;
    registerDcsHandler(id: FunctionIdentifier, handler: () => boolean): Disposable;
    registerOscHandler(code: number, handler: (data: string) => boolean): Disposable;
  };
}

/**
 * Has a page's terminal take the questions of programs without a word, since the terminal's process answers them.
 */
export function suppressTerminalQueryReplies({ parser }: QueryingTerminal): readonly Disposable[] {
  const take = () => true;
  const reports = ['', '?', '>', '='].flatMap((prefix) => [
    { prefix, final: 'c' }, // which terminal is this
    { prefix, final: 'n' }, // how is it, and where is its cursor
  ]);
  const modes = ['', '?'].map((prefix) => ({ prefix, intermediates: '$', final: 'p' }));
  const sequences = [...reports, ...modes, { prefix: '', final: 't' }];
  return [
    ...sequences.map(({ prefix, ...id }) => parser.registerCsiHandler(prefix ? { prefix, ...id } : id, take)),
    parser.registerDcsHandler({ intermediates: '$', final: 'q' }, take),
    // The colours of text and background. They can also be set in this way, which is no question.
    ...[10, 11].map((code) => parser.registerOscHandler(code, (data) => data.startsWith('?'))),
  ];
}

interface LimitedTerminal extends QueryingTerminal {
  readonly cols: number;
  readonly rows: number;
  readonly buffer: { readonly active: { readonly cursorX: number; readonly cursorY: number } };
  readonly markers: readonly unknown[];
  /** Only here can a handler change what the emulator's own one gets. */
  readonly _core: {
    readonly _inputHandler: {
      readonly _parser: {
        registerCsiHandler(
          id: FunctionIdentifier,
          handler: (values: { params: Int32Array }) => boolean,
        ): Disposable;
      };
    };
  };
}

/**
 * What the emulator does step by step, as often as the sequence says: `CSI 2000000000 L` would take hours. No program means
 * more steps than there are columns, or rows.
 */
const [IN_LINE, BY_LINES] = ['bIZ', 'LMST'];
/** Each link of a program makes every further line slower. */
const MAX_LINKS = 2_000;

export function limitWork(terminal: object): void {
  const limited = terminal as LimitedTerminal;
  // oxlint-disable-next-line no-underscore-dangle -- the emulator's names
  const { _parser: parser } = limited._core._inputHandler;
  for (const final of IN_LINE + BY_LINES) {
    parser.registerCsiHandler({ final }, ({ params }) => {
      params[0] = Math.min(params[0]!, IN_LINE.includes(final) ? limited.cols : limited.rows);
      return false;
    });
  }
  // The emulator crashes when a program erases all up to the last cell, which is the same as the whole screen.
  const isLastCell = ({ cursorX, cursorY }: LimitedTerminal['buffer']['active']) =>
    cursorX >= limited.cols - 1 && cursorY === limited.rows - 1;
  for (const id of [{ final: 'J' }, { prefix: '?', final: 'J' }]) {
    parser.registerCsiHandler(id, ({ params }) => {
      if (params[0] === 1 && isLastCell(limited.buffer.active)) params[0] = 2;
      return false;
    });
  }
  limited.parser.registerOscHandler(8, (link) => link !== ';' && limited.markers.length >= MAX_LINKS);
}

/** Marks, joiners and vowels that share the cell of the letter before them. No language puts more than 30 on one. */
const TOO_MANY_MARKS = /([\p{M}\p{Cf}\u1160-\u11FF]{30})[\p{M}\p{Cf}\u1160-\u11FF]+/gu;
const LAST_MARKS = /[\p{M}\p{Cf}\u1160-\u11FF]*$/u;

/** Leaves out what no letter can carry: a page needs seconds to draw 20,000 accents in one place, and crashes of more. */
export function createMarkLimit(): (text: string) => string {
  let before = '';
  return (text) => {
    const limited = (before + text).replaceAll(TOO_MANY_MARKS, '$1');
    const rest = limited.slice(before.length);
    before = LAST_MARKS.exec(limited.slice(-60))![0];
    return rest;
  };
}
