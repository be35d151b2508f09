const LEAVING_MS = 100;

/**
 * Await this before a failed request has consequences. The requests of a page that is being left break, too, but the
 * page ends before this resolves: so it stores no failure that would mislead the next page.
 */
export const unlessLeavingPage = (): Promise<void> => new Promise((resolve) => setTimeout(resolve, LEAVING_MS));
