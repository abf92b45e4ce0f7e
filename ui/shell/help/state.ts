import { atom } from "jotai";

/** `uploadChatId` opens the help dialog at the upload of that chat. */
export const helpDialogAtom = atom<{ open: boolean; uploadChatId?: number }>({ open: false });
