import { chat } from "./chat.ts";
import { common } from "./common.ts";
import { errors } from "./errors.ts";
import { home } from "./home.ts";
import { settings } from "./settings.ts";

export const zhCn = { common, settings, chat, home, errors };
