import { atom } from "jotai";

export const selectedAppIdAtom = atom<number | null>(null);
export const selectedChatIdAtom = atom<number | null>(null);
