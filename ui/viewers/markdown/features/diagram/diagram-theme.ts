/*
 * Translates the page's colour tokens and font into a Mermaid configuration, and tells when they
 * may have changed. Each token is painted over the editor's background on a one-pixel canvas and
 * read back, so that Mermaid gets plain opaque colours whatever syntax the page uses. Series
 * colours keep only the hue of their token and get a lightness that suits a dark or light ground.
 * The finished configuration, as text, is the key by which a caller can tell whether a reported
 * change makes a difference.
 */
import type { MermaidConfig } from 'mermaid';
import { subscribeTypographyChanges } from '../../../../appearance/typography-changes.ts';

export interface MermaidThemeSnapshot {
  /** Two themes with one key draw alike. */
  readonly key: string;
  readonly config: MermaidConfig;
}

/**
 * Whole numbers from 0 to 255, as the canvas gives them; `print` relies on that.
 */
type Channels = readonly [red: number, green: number, blue: number];

const FONT_SIZE = 13;
const TEXT_WIDTH = 688;
/**
 * The order counts: `soft(0)` means the accent and `soft(4)` the danger colour, and the scales go
 * through the names in turn.
 */
const SERIES = ['accent', 'success', 'warning', 'purple', 'danger', 'info'];
/** As many colours as a kind of diagram may ask for. */
const SCALE_LENGTH = 12;

/** The colours and the font of the window around the element. */
export function getMermaidThemeSnapshot(root: Element = document.documentElement): MermaidThemeSnapshot {
  const style = getComputedStyle(root);
  // A token that is not defined reads as an empty string, which `paint` skips.
  const read = (token: string) => style.getPropertyValue(token).trim();
  // White lies at the bottom so that the result is opaque even where both backgrounds let
  // something through.
  const ground = paint('#ffffff', read('--mv-editor-bg'), read('--mv-md-code-background'));
  // A translucent token, such as one for hovering, becomes the colour that it has on the ground. A
  // missing one gives the ground itself.
  const on = (token: string, below = ground) => print(paint(print(below), read(token)));
  const darkMode = isDark(ground);
  const text = on('--mv-text');
  const muted = on('--mv-text-muted');
  const line = on('--mv-text-subtle');
  const node = on('--mv-surface-panel-raised');
  const border = on('--mv-border-strong');
  const band = on('--mv-hover');
  const hues = SERIES.map((name) => readHue(paint(print(ground), read(`--mv-${name}`))));
  // The index wraps around, so that with six hues the colours 6 to 11 of a scale repeat 0 to 5.
  const tint = (index: number, lightness: number) => {
    const [hue, saturation] = hues[index % hues.length]!;
    return `hsl(${hue}, ${saturation}%, ${lightness}%)`;
  };
  const soft = (index: number) => print(paint(tint(index, darkMode ? 34 : 80)));
  // Names are numbered from `first`: `cScale0` to `cScale11`, but `pie1` to `pie12`.
  const scale = (name: string, lightness: number, first = 0) =>
    Array.from({ length: SCALE_LENGTH }, (_, index) => [`${name}${first + index}`, tint(index, lightness)]);
  const fontFamily = read('--mv-font-sans') || 'ui-sans-serif, system-ui, sans-serif';

  // Colours go in as hex or `hsl()`, from which Mermaid can derive others. The chart palette has
  // to be hex, because it is joined with commas and `hsl()` contains commas of its own.
  const config: MermaidConfig = {
    theme: 'base',
    darkMode,
    fontFamily,
    fontSize: FONT_SIZE,
    themeCSS: `
      .edgeLabel rect { opacity: 1; } /* lines would run through the words on them */
      text.journey-section { fill: ${text}; } /* else they have the colour of their box */
      /* Relations between systems are grey whatever lies behind them. */
      text[fill='#444444'] { fill: ${muted}; }
      :is(line, path)[stroke='#444444'] { stroke: ${line}; }
    `,
    gantt: { useWidth: TEXT_WIDTH }, // else it would be as wide as the page that draws it
    themeVariables: {
      darkMode,
      fontFamily,
      fontSize: `${FONT_SIZE}px`,
      useGradient: false,
      dropShadow: 'none',
      background: print(ground),
      ...each(
        node,
        'primaryColor mainBkg noteBkgColor actorBkg labelBoxBkgColor taskBkgColor tagLabelBackground',
      ),
      ...each(
        print(ground),
        'secondaryColor edgeLabelBackground relationLabelBackground pieStrokeColor sequenceNumberColor',
      ),
      ...each(
        band,
        'tertiaryColor clusterBkg sectionBkgColor altBackground excludeBkgColor activationBkgColor',
      ),
      ...each(print(ground), 'altSectionBkgColor sectionBkgColor2 compositeBackground'),
      ...each(border, 'primaryBorderColor secondaryBorderColor tertiaryBorderColor noteBorderColor'),
      ...each(
        border,
        'clusterBorder nodeBorder actorBorder labelBoxBorderColor activationBorderColor gridColor',
      ),
      ...each(border, 'archGroupBorderColor pieOuterStrokeColor doneTaskBorderColor taskBorderColor'),
      ...each(
        text,
        'primaryTextColor secondaryTextColor tertiaryTextColor textColor noteTextColor actorTextColor',
      ),
      ...each(text, 'labelTextColor loopTextColor titleColor branchLabelColor taskTextDarkColor'),
      ...each(muted, 'signalTextColor transitionLabelColor'),
      ...each(line, 'lineColor defaultLinkColor signalColor arrowheadColor archEdgeColor archEdgeArrowColor'),
      ...each(soft(0), 'activeTaskBkgColor'),
      ...each(on('--mv-accent'), 'activeTaskBorderColor taskTextClickableColor'),
      ...each(on('--mv-active'), 'doneTaskBkgColor'),
      ...each(soft(4), 'critBkgColor'),
      ...each(on('--mv-danger'), 'critBorderColor todayLineColor vertLineColor'),
      ...Object.fromEntries([
        ...scale('cScale', darkMode ? 32 : 82),
        ...scale('cScaleInv', 55),
        ...scale('git', darkMode ? 42 : 72),
        ...scale('pie', darkMode ? 40 : 70, 1),
      ]),
      pieStrokeWidth: '1px',
      pieOuterStrokeWidth: '0px',
      pieOpacity: '1',
      pieTitleTextSize: '16px',
      pieSectionTextSize: `${FONT_SIZE}px`,
      pieLegendTextSize: `${FONT_SIZE}px`,
      radar: {
        ...each(line, 'axisColor graticuleColor'),
        axisStrokeWidth: 1,
        curveStrokeWidth: 2,
        graticuleStrokeWidth: 1,
        axisLabelFontSize: 12,
        legendFontSize: 12,
        legendBoxSize: 12,
        curveOpacity: 0.5,
        graticuleOpacity: 0.08,
      },
      packet: {
        ...each(text, 'startByteColor endByteColor labelColor titleColor'),
        blockStrokeColor: border,
        blockFillColor: node,
      },
      quadrantPointFill: on('--mv-accent'),
      xyChart: {
        backgroundColor: print(ground),
        ...each(text, 'titleColor dataLabelColor legendTextColor xAxisTitleColor yAxisTitleColor'),
        ...each(muted, 'xAxisLabelColor yAxisLabelColor'),
        ...each(line, 'xAxisTickColor xAxisLineColor yAxisTickColor yAxisLineColor'),
        plotColorPalette: SERIES.map((_, index) => print(paint(tint(index, 60)))).join(),
      },
    },
  };
  // The properties are written in a fixed order, so equal values give equal text. Whatever is
  // added to the configuration becomes part of the key by itself.
  return { key: JSON.stringify(config), config };
}

/** Tells when the theme around the element may have changed, until the returned function is called. */
export function subscribeMermaidThemeChanges(element: Element, callback: () => void): () => void {
  const { ownerDocument } = element;
  let frame = 0;
  const schedule = () => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(callback); // all that changes together counts once
  };
  const observer = new MutationObserver(schedule);
  // The two may be one element, which is then still observed once. Only attributes of these
  // elements count, not those of their descendants, and any attribute will do, so a call does not
  // mean that a colour is different.
  for (const root of [element.closest('[data-mv-appearance-root]'), ownerDocument.documentElement]) {
    if (root) observer.observe(root, { attributes: true });
  }
  const unsubscribe = subscribeTypographyChanges(ownerDocument, schedule);
  // The waiting frame is cancelled too, or the callback could still run after the caller has let
  // go.
  return () => {
    cancelAnimationFrame(frame);
    observer.disconnect();
    unsubscribe();
  };
}

/**
 * The names are parted by single spaces: `each('#fff', 'a b')` gives `{ a: '#fff', b: '#fff' }`.
 */
function each(colour: string, names: string): Readonly<Record<string, string>> {
  return Object.fromEntries(names.split(' ').map((name) => [name, colour]));
}

/**
 * One pixel serves all calls and is not cleared between them. The first layer given to `paint`
 * therefore has to be opaque, or the colour of an earlier call would shine through.
 */
let canvas: OffscreenCanvasRenderingContext2D | null = null;

/**
 * What one sees of colours that lie on one another. Mermaid can calculate neither with `oklch()` nor with `color-mix()`;
 * the page can. What is no colour changes nothing.
 */
function paint(...layers: readonly string[]): Channels {
  canvas ??= new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!;
  for (const layer of layers) {
    // A canvas ignores a value that is no colour and keeps the one before. Without this reset, an
    // unknown layer would be filled with the colour of the previous layer.
    canvas.fillStyle = 'transparent';
    canvas.fillStyle = layer;
    canvas.fillRect(0, 0, 1, 1);
  }
  const [red = 0, green = 0, blue = 0] = canvas.getImageData(0, 0, 1, 1).data;
  return [red, green, blue];
}

function print(channels: Channels): string {
  // The padding keeps two digits for each channel: 255, 10, 0 becomes `#ff0a00`, not `#ffa0`.
  return `#${channels.map((channel) => channel.toString(16).padStart(2, '0')).join('')}`;
}

function isDark([red, green, blue]: Channels): boolean {
  // The weights follow how bright each channel looks. A grey of 100 gives 0.39 and is dark; one of
  // 128 gives 0.50 and is light.
  return (0.2126 * red + 0.7152 * green + 0.0722 * blue) / 255 < 0.45;
}

/** In degrees, with a saturation that does not shout. */
function readHue([red, green, blue]: Channels): readonly [hue: number, saturation: number] {
  const most = Math.max(red, green, blue);
  const range = most - Math.min(red, green, blue);
  // Greys have no hue, and the division below would be by zero. Saturation 0 keeps their tints
  // grey.
  if (range === 0) return [0, 0];
  const sixth =
    most === red
      ? (green - blue) / range
      : most === green
        ? 2 + (blue - red) / range
        : 4 + (red - green) / range;
  // The sixth is negative for reds that lean to blue, hence the added turn: 255, 0, 128 gives
  // about -30 degrees, which becomes 330.
  return [Math.round((60 * sixth + 360) % 360), 45];
}
