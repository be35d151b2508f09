/** How long a piece of work computes, in milliseconds. Unlike a clock this stands still while others have the processor. */
export function processorTimeOf(work: () => void): number {
  const start = process.cpuUsage();
  work();
  return process.cpuUsage(start).user / 1000;
}
