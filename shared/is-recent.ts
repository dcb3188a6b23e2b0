/** Whether a time of `Date.now` is less than so long ago. After the clock was set back, none lies ahead for hours. */
export function isRecent(time: number, milliseconds: number): boolean {
  return Math.abs(Date.now() - time) < milliseconds;
}
