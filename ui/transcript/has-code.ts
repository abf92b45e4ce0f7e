import { createContext } from "react";

/** False in a chat project, which has no versions to go back to. */
export const HasCodeContext = createContext(true);
