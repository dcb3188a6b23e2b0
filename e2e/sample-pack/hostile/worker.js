// @ts-nocheck -- it runs in a worker of the pack
fetch(`http://127.0.0.1:${location.search.slice(1)}/worker`, { mode: 'no-cors' }).then(
  () => postMessage('OUT'),
  () => postMessage('refused'),
);
