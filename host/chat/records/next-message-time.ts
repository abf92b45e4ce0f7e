import { type SQL, sql } from "drizzle-orm";
import { messages } from "#host/core/database/index.ts";

/** Messages are read in the order of their times, so a clock that was set back must not change it. */
export const nextMessageTime = (chatId: number): SQL<Date> => sql`(
  SELECT max(unixepoch(), ifnull(max(created_at) + (max(created_at) > unixepoch()), 0))
  FROM ${messages} WHERE chat_id = ${chatId}
)`;
