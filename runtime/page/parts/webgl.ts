interface Canvas {
  readonly prototype: { getContext: (...values: never[]) => unknown };
}

/** The page gets the answer of a machine that cannot draw in this way. */
export function withholdWebgl(): void {
  // A worker has only the second one.
  const canvases: readonly (Canvas | undefined)[] = [
    globalThis.HTMLCanvasElement,
    globalThis.OffscreenCanvas,
  ];
  for (const canvas of canvases) {
    if (canvas === undefined) continue;
    canvas.prototype.getContext = new Proxy(canvas.prototype.getContext, {
      apply: (getContext, self, values) =>
        /webgl|webgpu/.test(String(values[0])) ? null : Reflect.apply(getContext, self, values),
    });
  }
}
