import { expect, test } from "vitest";
import { writeSettings } from "#host/core/settings/index.ts";
import { startTestHost } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { accountTokens } from "#testing/services/oauth-relay.ts";
import { SupabaseService } from "#testing/services/supabase.ts";
import { addAnswer, tag } from "../test-support/answers.ts";
import { processFullResponseActions } from "./apply-response.ts";

const supabase = new SupabaseService();
serveForTests(supabase);
const host = startTestHost();

test("a statement runs once, however often its answer is approved", async () => {
  writeSettings({ supabase: accountTokens() });
  const project = await supabase.addProject("Shop");
  const app = host.addApp({ "a.txt": "" }, { supabaseProjectId: project.id });
  const sql = (query: string) => tag("execute-sql", {}, query);
  const text = [
    sql("create table orders (n int)"),
    sql("insert into orders values (1)"),
    tag("write", { path: "a.txt" }, "new"),
  ].join("\n");
  const answer = addAnswer(host.addChat(app.id), text);
  const approve = () => processFullResponseActions(text, answer.chatId, answer);

  app.git("config", "commit.cleanup", "unknown");
  expect((await approve()).error).toContain("Failed to create commit");
  app.git("config", "--unset", "commit.cleanup");
  expect(await approve()).toEqual({ updatedFiles: true });
  expect(await supabase.query(project, "select n from orders")).toEqual([{ n: 1 }]);
});
