import type { MessageRow } from "#host/core/database/index.ts";
import { asksOnlyForSql, parseExecuteSqlTags } from "../response-tags/parsers.ts";

type Answer = Pick<MessageRow, "content" | "approvalState">;

/**
 * SQL waits for its decision however the chat goes on, and later SQL may build on it. Files do not:
 * once a later answer has been applied, those of this one are out of date.
 */
export function waitsForDecision({ approvalState, content }: Answer, later: Answer[]): boolean {
  if (approvalState || parseExecuteSqlTags(content).length === 0) return false;
  return later.every((answer) => answer.approvalState !== "approved") || asksOnlyForSql(content);
}
