import { chat } from "./chat.ts";
import { common } from "./common.ts";
import { home } from "./home.ts";
import { settings } from "./settings.ts";

/** The texts that every other language translates, and that stand in for what one lacks. */
export const en = { common, settings, chat, home };
