import { runMarroVekAgentWorker } from '#local-api/agents/runtimes/built-in/worker/run-worker.ts';

/** The program of the built-in agent. */
await runMarroVekAgentWorker(process.argv.slice(2));
