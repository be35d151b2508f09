import { createContext } from "react";

/** False while the review, or the part of it around a view, can't be seen: then nothing there needs to be read. */
export const ReviewActiveContext = createContext(true);
