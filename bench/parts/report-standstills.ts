/*
 * Loaded into the application before its own code. Writes to its terminal, as "stood still 12.3", how long its process
 * did nothing else, whenever that was longer than a moment.
 */
const MOMENT_MS = 2;

let last = performance.now();
setInterval(() => {
  const now = performance.now();
  const still = now - last - MOMENT_MS;
  last = now;
  if (still > MOMENT_MS) console.log('stood still', still.toFixed(1));
}, MOMENT_MS).unref();
