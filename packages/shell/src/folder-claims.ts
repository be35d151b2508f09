import { createHash } from "node:crypto";
import { lstatSync, rmSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { connect, createServer, type Server } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";

const SOCKET_PATH_LIMIT = 100;
const ANSWER_WAIT_MS = 3000;

/** Claims a folder for this process, until the server closes. Null: another one has it, and has been told. */
export async function claimFolder(folder: string, onOther: () => void = () => {}): Promise<Server | null> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const path = socketPath(folder);
  for (;;) {
    const server = createServer((socket) => {
      socket.on("error", () => {}); // the other process may be gone before it has read this
      socket.end("told");
      onOther();
    });
    const free = await new Promise<boolean>((resolve, reject) => {
      server.once("error", (error: NodeJS.ErrnoException) =>
        error.code === "EADDRINUSE" ? resolve(false) : reject(error),
      );
      server.listen(path, () => resolve(true));
    });
    if (free) return server;
    const found = madeAt(path);
    if (await tellOwner(folder)) return null;
    // Left behind by a process that was killed, unless another launch has its own there by now.
    if (madeAt(path) === found) rmSync(path, { force: true });
  }
}

/** Looking at a pipe of Windows would count as a call; it goes with its process anyway. */
function madeAt(path: string): bigint | undefined {
  return process.platform === "win32" ? undefined : lstatSync(path, { bigint: true, throwIfNoEntry: false })?.ctimeNs;
}

/** False: nobody has it */
export function tellOwner(folder: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(socketPath(folder));
    socket.once("data", () => {
      socket.destroy();
      resolve(true);
    });
    socket.once("error", () => resolve(false));
    // It took the call but is too busy to answer: it runs all the same.
    socket.setTimeout(ANSWER_WAIT_MS, () => {
      socket.destroy();
      resolve(true);
    });
    socket.once("close", () => resolve(false));
  });
}

function socketPath(folder: string): string {
  const id = createHash("sha256").update(folder).digest("hex").slice(0, 24);
  if (process.platform === "win32") return `\\\\.\\pipe\\ostrel-${id}`;
  const path = join(folder, "instance.sock");
  return Buffer.byteLength(path) < SOCKET_PATH_LIMIT ? path : join(tmpdir(), `ostrel-${id}.sock`);
}
