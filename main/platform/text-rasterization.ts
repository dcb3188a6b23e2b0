interface TextRasterization {
  readonly antialiasing: 'platform-default' | 'grayscale';
  /** The browser's switch for it; null where it is the default. */
  readonly switch: string | null;
}

const WINDOWS_GRAYSCALE_TEXT_SWITCH = 'disable-lcd-text';

/**
 * How text is drawn in every page. Text in a moving surface is never drawn in subpixels; where the system would do so
 * at rest, letters would change their weight with every start and stop.
 */
export function configureDesktopTextRasterization(
  nodePlatform: string = process.platform,
): TextRasterization {
  return nodePlatform === 'win32'
    ? { antialiasing: 'grayscale', switch: WINDOWS_GRAYSCALE_TEXT_SWITCH }
    : { antialiasing: 'platform-default', switch: null };
}
