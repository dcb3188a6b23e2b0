/** Runs one task a frame, so that the window answers between them. The returned function takes the task back. */
export type FrameQueue = (task: () => void) => () => void;

export function createFrameQueue(): FrameQueue {
  const tasks = new Set<() => void>();
  function runNext(): void {
    const [task] = tasks;
    if (!task) return;
    tasks.delete(task);
    if (tasks.size > 0) requestAnimationFrame(runNext);
    task();
  }
  return (task) => {
    if (tasks.size === 0) requestAnimationFrame(runNext);
    tasks.add(task);
    return () => tasks.delete(task);
  };
}
