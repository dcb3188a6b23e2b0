import { joinFailure, splitFailure, type FailureParts } from '../../failure-parts.ts';
import { joinValue, splitValue, type Part } from '../../value-parts.ts';

/**
 * The page's scripts and its bridge run in two worlds that share the document but no object. Both ends of this
 * line know one event target. Dispatching is synchronous, and what an event holds is cloned for the other world;
 * a function stays where it is, and the other world calls it by a number:
 *
 *     page:  api.save(text, onDone)  ──  call 7: [text, function 3]  ─>  bridge runs its function 7
 *            gets a promise         <─  answer: promise 4  ──
 *            which is fulfilled     <─  settled 4  ──                    when the bridge's own is
 */
export interface WorldLine {
  /** The other end's `receive` gets the value under this name. Fails when the value cannot be cloned. */
  give(name: string, value: unknown): void;
}

type AnyFunction = (...values: unknown[]) => unknown;
/** Stands in a message for what cannot be cloned; a file would lose its identity, and with it its path. */
type Stand = { readonly function: number } | { readonly promise: number } | { readonly file: number };
interface Packed {
  readonly rest: unknown;
  readonly parts: readonly Part<Stand>[];
}
type Outcome = { readonly value: Packed } | { readonly failure: FailureParts };
type Message =
  | { readonly given: string; readonly value: Packed }
  | { readonly call: number; readonly values: Packed }
  | { readonly answer: Outcome }
  | { readonly settled: number; readonly outcome: Outcome }
  /** The other world has dropped the function. */
  | { readonly dropped: number };

const MEETING = 'marrovek-meeting';

/** In the page's world, whose script runs first: waits for the bridge world's. */
export function awaitBridgeWorld(meet: (target: EventTarget) => void): void {
  const listener = (event: Event) => {
    event.stopImmediatePropagation();
    if (event instanceof FocusEvent && event.relatedTarget) meet(event.relatedTarget);
  };
  addEventListener(MEETING, listener, { capture: true, once: true });
}

/** In the bridge world, before any script of the page has run. */
export function meetPageWorld(): EventTarget {
  const target = new EventTarget();
  // The one kind of event that hands over an object itself, and not a clone of it.
  dispatchEvent(new FocusEvent(MEETING, { relatedTarget: target }));
  return target;
}

export function joinWorlds(
  target: EventTarget,
  here: 'page' | 'bridge',
  receive: (name: string, value: unknown) => void,
): WorldLine {
  const there = here === 'page' ? 'bridge' : 'page';
  const functions = new Map<number, AnyFunction>();
  const promises = new Map<number, (outcome: Outcome) => void>();
  const unused = new FinalizationRegistry<number>((number) => post({ dropped: number }));
  const answers: Outcome[] = [];
  let files: readonly File[] = [];
  let lastNumber = 0;

  target.addEventListener(here, (event) => {
    const message = (event as CustomEvent<Message | null>).detail;
    if (message === null) return; // it could not be cloned, and the sender sees that nobody took it
    event.preventDefault();
    hear(message);
  });
  target.addEventListener(`${here} files`, (event) => {
    files = [...((event as DragEvent).dataTransfer?.files ?? [])];
  });

  function post(message: Message): void {
    const untaken = target.dispatchEvent(new CustomEvent(there, { detail: message, cancelable: true }));
    if (untaken) throw new TypeError('This value cannot be passed between the page and the application.');
  }

  function hear(message: Message): void {
    if ('call' in message) {
      postOutcome(
        (answer) => ({ answer }),
        () => {
          const called = functions.get(message.call);
          if (!called) throw new TypeError('There is no such function.');
          return called(...(unpack(message.values) as unknown[]));
        },
      );
    } else if ('answer' in message) {
      answers.push(message.answer);
    } else if ('settled' in message) {
      promises.get(message.settled)?.(message.outcome);
      promises.delete(message.settled);
    } else if ('dropped' in message) {
      functions.delete(message.dropped);
    } else {
      receive(message.given, unpack(message.value));
    }
  }

  function postOutcome(messageOf: (outcome: Outcome) => Message, run: () => unknown): void {
    try {
      post(messageOf({ value: pack(run()) }));
    } catch (error) {
      post(messageOf({ failure: splitFailure(error) }));
    }
  }

  /** The answer comes while the call is being dispatched, after those of all calls made meanwhile. */
  function call(number: number, values: readonly unknown[]): unknown {
    post({ call: number, values: pack(values) });
    return valueOf(answers.pop()!);
  }

  function valueOf(outcome: Outcome): unknown {
    if ('failure' in outcome) throw joinFailure(outcome.failure);
    return unpack(outcome.value);
  }

  function pack(value: unknown): Packed {
    const { rest, parts } = splitValue(value, isMovable);
    const moved = new DataTransfer();
    const stands = parts.map(({ place, part }) => ({ place, part: standFor(part, moved) }));
    // Like the meeting: this kind of event hands over the files themselves.
    if (moved.items.length > 0)
      target.dispatchEvent(new DragEvent(`${there} files`, { dataTransfer: moved }));
    return { rest, parts: stands };
  }

  function standFor(part: AnyFunction | Promise<unknown> | File, moved: DataTransfer): Stand {
    if (part instanceof File) {
      moved.items.add(part);
      return { file: moved.items.length - 1 };
    }
    const number = ++lastNumber;
    if (typeof part === 'function') {
      functions.set(number, part);
      return { function: number };
    }
    const settle = (run: () => unknown) => postOutcome((outcome) => ({ settled: number, outcome }), run);
    part.then(
      (value) => settle(() => value),
      (error) =>
        settle(() => {
          throw error;
        }),
    );
    return { promise: number };
  }

  function unpack({ rest, parts }: Packed): unknown {
    return joinValue(
      rest,
      parts.map(({ place, part }) => ({ place, part: partFor(part) })),
    );
  }

  function partFor(stand: Stand): unknown {
    if ('file' in stand) return files[stand.file];
    if ('function' in stand) {
      const caller = Object.freeze((...values: unknown[]) => call(stand.function, values));
      unused.register(caller, stand.function);
      return caller;
    }
    return new Promise((resolve, reject) => {
      promises.set(stand.promise, (outcome) => {
        try {
          resolve(valueOf(outcome));
        } catch (error) {
          reject(error);
        }
      });
    });
  }

  return Object.freeze({ give: (name: string, value: unknown) => post({ given: name, value: pack(value) }) });
}

function isMovable(value: unknown): value is AnyFunction | Promise<unknown> | File {
  return typeof value === 'function' || value instanceof Promise || value instanceof File;
}
