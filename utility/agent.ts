import { createAgentHostService } from './agents/agent-host-service.ts';
import { runItemHost } from './item-hosts/item-host-runtime.ts';

/** A process for one conversation with an agent. */
runItemHost((host, { appVersion }: { readonly appVersion: string }) =>
  createAgentHostService(host, appVersion),
);
