import { createHash } from "node:crypto";
import { lstatSync, rmSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { connect, createServer, type Server } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";

const SOCKET_PATH_LIMIT = 100;
const ANSWER_WAIT_MS = 3000;
const LEAVING_RETRY_MS = 50;

/**
 * Claims a folder for this process, until the server closes. Null: another process has it, and has been told. One that
 * is about to leave the folder is waited for.
 */
export async function claimFolder(
  folder: string,
  onOther: () => void = () => {},
  isLeaving: () => boolean = () => false,
): Promise<Server | null> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const path = socketPath(folder);
  for (;;) {
    const server = createServer((socket) => {
      socket.on("error", () => {}); // the other process may be gone before it has read this
      socket.end(isLeaving() ? "leaving" : "told");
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
    const answer = await tellOwner(folder);
    if (answer === "told") return null;
    if (answer === "leaving") await new Promise((resolve) => setTimeout(resolve, LEAVING_RETRY_MS));
    // Removes the socket of a process that was killed, unless another launch has made its own there meanwhile.
    else if (madeAt(path) === found) rmSync(path, { force: true });
  }
}

/**
 * When the socket was made. Not read on Windows: looking at a pipe would connect to it, and it ends with its process.
 */
function madeAt(path: string): bigint | undefined {
  return process.platform === "win32" ? undefined : lstatSync(path, { bigint: true, throwIfNoEntry: false })?.ctimeNs;
}

/** Tells the process that has claimed the folder, and gives its answer; null: there is none */
export function tellOwner(folder: string): Promise<string | null> {
  return new Promise((resolve) => {
    const socket = connect(socketPath(folder));
    socket.once("data", (answer) => {
      socket.destroy();
      resolve(String(answer));
    });
    socket.once("error", () => resolve(null));
    // The owner took the connection but is too busy to answer: it runs, so it counts as told.
    socket.setTimeout(ANSWER_WAIT_MS, () => {
      socket.destroy();
      resolve("told");
    });
    socket.once("close", () => resolve(null));
  });
}

function socketPath(folder: string): string {
  const id = createHash("sha256").update(folder).digest("hex").slice(0, 24);
  if (process.platform === "win32") return `\\\\.\\pipe\\ostrel-${id}`;
  const path = join(folder, "instance.sock");
  return Buffer.byteLength(path) < SOCKET_PATH_LIMIT ? path : join(tmpdir(), `ostrel-${id}.sock`);
}
