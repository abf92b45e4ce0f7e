import { atom } from "jotai";

export const selectedAppIdAtom = atom<number | null>(null);
export const selectedChatIdAtom = atom<number | null>(null);

/**
 * The app of the preview: the last one that was shown beside a chat. It stays while the user is elsewhere,
 * also in a project without a preview, since its page holds what he has typed and opened there.
 */
export const previewedAppIdAtom = atom<number | null>(null);
