import { createContext } from "react";

/** Names the turn whose answer a card belongs to. */
export const RequestIdContext = createContext<string | null | undefined>(null);
