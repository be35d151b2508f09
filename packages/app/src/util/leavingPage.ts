const LEAVING_MS = 100;

/**
 * A page that is being left sees its requests break, and must take that for no failure: its successor would inherit the
 * consequences. Waits until only a page that stays goes on.
 */
export const whenPageStays = (): Promise<void> => new Promise((resolve) => setTimeout(resolve, LEAVING_MS));
