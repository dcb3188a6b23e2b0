import { startEngine, type BrowserEngine } from './browser-engine.ts';
import type { BrowserSetup } from './browser-process.ts';
import { BrowserError } from './find-browser.ts';
import { createDeathCount } from './repeated-deaths.ts';

/** A browser that is started again when it dies. */
export interface LastingEngine {
  /** The one that runs, or the one that is being started. */
  current(): Promise<BrowserEngine>;
  /** Answers whether the browser has written what its pages have stored. */
  close(): Promise<boolean>;
}

interface EngineUser {
  /** Called as soon as it can open a window, and for every later engine too. */
  begin(engine: BrowserEngine): void;
  /** Never called for the first one: whoever waits for that hears of its failure. */
  giveUp(error: unknown): void;
}

export function startLastingEngine(setup: Promise<BrowserSetup>, user: EngineUser): LastingEngine {
  const diesTooOften = createDeathCount();
  let closing = false;
  /** Terminals and agents would end with the application, and a busy computer may only have been too slow. */
  let mayTryAgain = false;
  let current = start();

  async function start(): Promise<BrowserEngine> {
    const engine = await startEngine(await setup);
    let ended = false;
    engine.onEnd(() => {
      ended = true;
      startAgain(engine);
    });
    user.begin(engine);
    try {
      await engine.controller.ready;
      mayTryAgain = true;
    } catch (error) {
      if (!ended) {
        if (!mayTryAgain) throw error;
        mayTryAgain = false;
        engine.kill();
        await engine.close();
      }
      return current; // whoever waits gets the next one
    }
    return engine;
  }

  function startAgain(ended: BrowserEngine): void {
    if (closing) {
      current = Promise.reject(new BrowserError('The browser has been closed.'));
      current.catch(() => {}); // whoever still wants something of it hears
      return;
    }
    if (diesTooOften()) {
      user.giveUp(new BrowserError('The browser that shows the windows ends again and again.'));
      return;
    }
    console.error('The browser has ended; it is started again.');
    current = ended.close().then(start); // two browsers cannot share the profile
    current.catch(user.giveUp);
  }

  return Object.freeze({
    current: () => current,
    async close() {
      closing = true;
      const engine = await current.catch(() => null);
      return (await engine?.close()) ?? false;
    },
  });
}
