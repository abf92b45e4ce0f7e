import type { Turn } from "./turn.ts";

type Chat = Pick<Turn, "chatId" | "model">;

/** Chats whose model has refused their pictures since the start, be it blind or one of them broken. */
const withoutPictures = new Set<string>();

const keyOf = ({ chatId, model }: Chat) => `${chatId} ${model.provider}/${model.name}`;

export const noteRefusedPictures = (chat: Chat) => void withoutPictures.add(keyOf(chat));

/** False spares a request: pictures of earlier prompts would be refused in every turn. */
export const takesPictures = (chat: Chat) => !withoutPictures.has(keyOf(chat));
