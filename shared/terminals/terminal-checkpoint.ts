/* oxlint-disable no-underscore-dangle -- these are the emulator's names */

/**
 * What the emulator's own text of its screen leaves out: where the cursor was saved, scroll regions, tab stops,
 * character sets, pending colours and the like. With it a second terminal goes on exactly like the first.
 *
 * The emulator does not offer these values, so they are read from its inside. The page's terminal and the one without
 * a page share that inside, as long as both are of the same version.
 */
export interface TerminalCheckpointState {
  readonly version: 1;
  readonly buffers: { readonly normal: BufferState; readonly alt: BufferState };
  readonly modes: Flags;
  readonly privateModes: Flags;
  readonly cursorHidden: boolean;
  readonly charset: Charset;
  readonly charsets: readonly Charset[];
  readonly glevel: number;
  readonly mouseEncoding: string;
  readonly attributes: AttributeState;
  /** The last character, for programs that have it repeated. */
  readonly precedingJoinState: number;
}

interface BufferState {
  readonly x: number;
  readonly y: number;
  readonly scrollTop: number;
  readonly scrollBottom: number;
  readonly tabs: Readonly<Record<number, boolean>>;
  readonly savedX: number;
  /** Counted from the first row of the screen. */
  readonly savedY: number;
  readonly savedCharset: Charset;
  readonly savedAttributes: AttributeState;
}

interface AttributeState {
  readonly fg: number;
  readonly bg: number;
  readonly extended: { readonly ext: number; readonly underlineColor: number };
}

type Flags = Readonly<Record<string, unknown>>;
/** None is null here, so that it also crosses a border that knows no undefined. */
type Charset = Readonly<Record<string, string>> | null;

interface Emulator {
  readonly buffers: { readonly normal: Buffer; readonly alt: Buffer };
  readonly coreService: {
    readonly modes: Record<string, unknown>;
    readonly decPrivateModes: Record<string, unknown>;
    isCursorHidden: boolean;
  };
  readonly coreMouseService: { activeEncoding: string };
  readonly _charsetService: {
    charset: Charset | undefined;
    _charsets: (Charset | undefined)[];
    glevel: number;
  };
  readonly _inputHandler: {
    readonly _curAttrData: Attributes;
    readonly _stringDecoder: { readonly _interim: number };
    readonly _parser: { currentState: number; readonly initialState: number; precedingJoinState: number };
  };
}

interface Buffer {
  x: number;
  y: number;
  readonly ybase: number;
  scrollTop: number;
  scrollBottom: number;
  tabs: Record<number, boolean>;
  savedX: number;
  savedY: number;
  savedCharset: Charset | undefined;
  readonly savedCurAttrData: Attributes;
}

interface Attributes {
  fg: number;
  bg: number;
  extended: { ext: number; underlineColor: number; urlId: number; clone(): Attributes['extended'] };
}

/** False in the middle of a sequence or of a character: nobody could go on from there. */
export function canCheckpointTerminal(terminal: object): boolean {
  const { _parser, _stringDecoder } = emulatorOf(terminal)._inputHandler;
  return _parser.currentState === _parser.initialState && _stringDecoder._interim === 0;
}

export function captureTerminalCheckpoint(terminal: object): TerminalCheckpointState {
  const { buffers, coreService, coreMouseService, _charsetService, _inputHandler } = emulatorOf(terminal);
  return structuredClone({
    version: 1,
    buffers: { normal: captureBuffer(buffers.normal), alt: captureBuffer(buffers.alt) },
    modes: coreService.modes,
    // A program that holds back the screen lets go of it only where it did that.
    privateModes: { ...coreService.decPrivateModes, synchronizedOutput: false },
    cursorHidden: coreService.isCursorHidden,
    charset: _charsetService.charset ?? null,
    charsets: Array.from({ length: 4 }, (_, level) => _charsetService._charsets[level] ?? null),
    glevel: _charsetService.glevel,
    mouseEncoding: coreMouseService.activeEncoding,
    attributes: captureAttributes(_inputHandler._curAttrData),
    precedingJoinState: _inputHandler._parser.precedingJoinState,
  });
}

/** For a terminal that shows the text which belongs to this state. */
export function restoreTerminalCheckpoint(terminal: object, state: TerminalCheckpointState): void {
  if (state.version !== 1) throw new Error('Unsupported terminal checkpoint state.');
  const { buffers, coreService, coreMouseService, _charsetService, _inputHandler } = emulatorOf(terminal);
  restoreBuffer(buffers.normal, state.buffers.normal);
  restoreBuffer(buffers.alt, state.buffers.alt);
  Object.assign(coreService.modes, state.modes);
  Object.assign(coreService.decPrivateModes, state.privateModes);
  coreService.isCursorHidden = state.cursorHidden;
  _charsetService._charsets = state.charsets.map((charset) => charset ?? undefined);
  _charsetService.glevel = state.glevel;
  _charsetService.charset = state.charset ?? undefined;
  coreMouseService.activeEncoding = state.mouseEncoding;
  restoreAttributes(_inputHandler._curAttrData, state.attributes);
  _inputHandler._parser.precedingJoinState = state.precedingJoinState;
}

function emulatorOf(terminal: object): Emulator {
  const core = (terminal as { readonly _core?: Partial<Emulator> })._core;
  if (core?.buffers && core._charsetService && core._inputHandler?._stringDecoder) return core as Emulator;
  throw new Error('The installed terminal emulator cannot restore terminal checkpoints.');
}

function captureBuffer(buffer: Buffer): BufferState {
  const { x, y, ybase, scrollTop, scrollBottom, tabs, savedX, savedY, savedCharset, savedCurAttrData } =
    buffer;
  return {
    x,
    y,
    scrollTop,
    scrollBottom,
    tabs,
    savedX,
    savedY: savedY - ybase,
    savedCharset: savedCharset ?? null,
    savedAttributes: captureAttributes(savedCurAttrData),
  };
}

function restoreBuffer(buffer: Buffer, state: BufferState): void {
  const { savedY, savedCharset, savedAttributes, tabs, ...places } = state;
  Object.assign(buffer, places);
  buffer.tabs = { ...tabs };
  buffer.savedY = Math.max(0, savedY + buffer.ybase);
  buffer.savedCharset = savedCharset ?? undefined;
  restoreAttributes(buffer.savedCurAttrData, savedAttributes);
}

function captureAttributes({ fg, bg, extended }: Attributes): AttributeState {
  return { fg, bg, extended: { ext: extended.ext, underlineColor: extended.underlineColor } };
}

function restoreAttributes(attributes: Attributes, { fg, bg, extended }: AttributeState): void {
  attributes.fg = fg;
  attributes.bg = bg;
  // Cells that were written share the old ones.
  attributes.extended = attributes.extended.clone();
  attributes.extended.urlId = 0; // links are numbered anew in each terminal
  attributes.extended.ext = extended.ext;
  attributes.extended.underlineColor = extended.underlineColor;
}
