// @ts-nocheck -- it runs in a worker that outlives the view
onconnect = ({ ports: [line] }) => line.postMessage('OUT');
