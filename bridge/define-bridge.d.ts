/** Given by the runtime to each script that runs before a page's own. */
declare function defineBridge(define: (kit: import('#runtime/port.ts').BridgeKit) => void): void;
