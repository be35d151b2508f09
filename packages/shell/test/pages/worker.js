fetch(location.hash.slice(1))
  .then((reply) => reply.text())
  .then(postMessage, () => postMessage(null));
