/** How a handler's work ended, as it crosses to the page: an error keeps its name and message. */
export type Outcome = { value?: unknown } | { error: { name: string; message: string } };

export async function outcomeOf(work: () => unknown): Promise<Outcome> {
  try {
    return { value: await work() };
  } catch (thrown) {
    const { name, message } = thrown instanceof Error ? thrown : new Error(String(thrown));
    return { error: { name, message } };
  }
}
