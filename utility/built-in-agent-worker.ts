import { runMarroVekAgentWorker } from '#local-api/agents/runtimes/marrovek-agent/worker/run-worker.ts';

/** The program of the built-in agent. */
await runMarroVekAgentWorker(process.argv.slice(2));
