/** The latest numbers, as many as the capacity. Memory is taken once, and nothing moves when a number is added. */
export class BoundedNumberSamples {
  readonly #ring: Float64Array;
  /** How many numbers have come in; the ring holds the last of them. */
  #count = 0;

  constructor(capacity: number) {
    this.#ring = new Float64Array(capacity);
  }

  push(value: number): void {
    this.#ring[this.#count % this.#ring.length] = value;
    this.#count += 1;
  }

  /** The oldest first. */
  values(): number[] {
    const next = this.#count % this.#ring.length;
    if (this.#count < this.#ring.length) return [...this.#ring.subarray(0, next)];
    return [...this.#ring.subarray(next), ...this.#ring.subarray(0, next)];
  }

  clear(): void {
    this.#count = 0;
  }
}
