/*
 * Gathers the four zh-CN translation groups into one object, keyed by namespace.
 */
import { chat } from "./chat.ts";
import { common } from "./common.ts";
import { home } from "./home.ts";
import { settings } from "./settings.ts";

export const zhCn = { common, settings, chat, home };
