import { runItemHost } from './item-hosts/item-host-runtime.ts';
import { createTerminalService } from './terminals/terminal-service.ts';

/** A process for one terminal. */
runItemHost((host, { appVersion }: { readonly appVersion: string }) =>
  createTerminalService(host, appVersion),
);
