// Tells whether it can read the file that it is asked about, in any way. It also runs as a shared worker.
async function canRead(address) {
  const ways = [async () => fetch(address), async () => importScripts(address)];
  return (await Promise.allSettled(ways.map((way) => way()))).some(({ status }) => status === "fulfilled");
}

function serve(port) {
  port.onmessage = async ({ data }) => port.postMessage(await canRead(data));
}

serve(self);
self.onconnect = ({ ports }) => serve(ports[0]);
