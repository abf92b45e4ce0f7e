import { type ComponentType, createContext } from "react";
import type { CardInput } from "./frame/card-input.ts";

/** Views of other features that cards embed. A card goes without one that is missing. */
export interface CardViews {
  /** Edits a file of an app as it is on disk. */
  FileEditor?: ComponentType<{ appId: number | null; filePath: string }>;
  TestAssertionsCard?: ComponentType<CardInput>;
}

export const CardViewsContext = createContext<CardViews>({});
