// Every way in which a page could get at a local file. Each resolves with true when it did.
const loads = (tag, members) =>
  new Promise((resolve) => {
    const element = Object.assign(document.createElement(tag), members);
    element.onload = () => resolve(element);
    element.onerror = () => resolve(null);
    document.body.append(element);
  });

const WORKER = new URL("worker.js", import.meta.url);
const inlineWorker = async () => URL.createObjectURL(new Blob([await (await fetch(WORKER)).text()]));

const asks = (worker, address) =>
  new Promise((resolve) => {
    const port = worker.port ?? worker;
    worker.onerror = () => resolve(false);
    port.onmessage = ({ data }) => resolve(data);
    port.postMessage(address);
  });

const WAYS = {
  fetch: async (folder) => (await fetch(`${folder}a.js`)).ok,
  async request(folder) {
    const request = new XMLHttpRequest();
    request.open("GET", `${folder}a.js`, false);
    request.send();
    return request.responseText !== "";
  },
  async frame(folder) {
    void loads("iframe", { id: "wanted", src: `${folder}a.svg` });
    // A refused frame tells nothing, so two that begin later show when it would have been there.
    for (const src of ["a.svg", "a.svg?again"]) await loads("iframe", { src });
    const frame = document.getElementById("wanted");
    const read = Boolean(frame.contentDocument?.querySelector("svg"));
    frame.remove();
    return read;
  },
  script: async (folder) => Boolean(await loads("script", { src: `${folder}a.js` })),
  "style sheet": async (folder) => Boolean(await loads("link", { rel: "stylesheet", href: `${folder}a.css` })),
  async "picture on a canvas"(folder) {
    const context = new OffscreenCanvas(1, 1).getContext("2d");
    context.drawImage(await loads("img", { src: `${folder}a.svg` }), 0, 0);
    return context.getImageData(0, 0, 1, 1).width === 1;
  },
  "worker from a file": (folder) => asks(new Worker(WORKER), `${folder}a.js`),
  "inline worker": async (folder) => asks(new Worker(await inlineWorker()), `${folder}a.js`),
  "shared worker from a file": (folder) => asks(new SharedWorker(WORKER), `${folder}a.js`),
  "shared inline worker": async (folder) => asks(new SharedWorker(await inlineWorker()), `${folder}a.js`),
};

/** The names of the ways that have read a file of this folder. @public */
export async function tryAll(folder) {
  const worked = [];
  for (const [name, way] of Object.entries(WAYS)) if (await way(folder).catch(() => false)) worked.push(name);
  return worked;
}
