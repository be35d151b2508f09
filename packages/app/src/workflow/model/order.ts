import { compareIds } from "../../runtime/store/sortedArray";

interface Made {
  readonly id: string;
  readonly createdAt: number;
}

export function newestFirst(a: Made, b: Made): number {
  return b.createdAt - a.createdAt || compareIds(b.id, a.id);
}
