import { createStore } from "jotai";

/** Holds every cell of this window, also for code outside the views. */
export const windowStateStore = createStore();

export type WindowStateStore = typeof windowStateStore;
