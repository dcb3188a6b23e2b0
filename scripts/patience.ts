/**
 * Whoever waits for something in a test goes on as soon as it is there. These limits only end what would never come:
 * a loaded machine is slow.
 */
export const WAIT_MS = 90_000;
/** Of a test with all that it waits for. */
export const TEST_MS = 600_000;
