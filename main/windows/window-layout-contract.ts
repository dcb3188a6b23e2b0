/** No window gets narrower; the page mirrors it in `--desktop-window-min-width`. */
export const DESKTOP_WINDOW_MIN_WIDTH = 640;
export const DESKTOP_WINDOW_MIN_HEIGHT = 520;
/** The widest minimum that a page may ask for. */
export const MAXIMUM_REQUESTED_WINDOW_MIN_WIDTH = 4096;
