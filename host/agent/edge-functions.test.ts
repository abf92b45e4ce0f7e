/*
 * Runs one app's chat through six turns, with scripted model replies and a test Supabase service,
 * to check when edge functions get deployed. The turns build on each other: files written in one
 * are still there in the next, and project.functions shows what has arrived so far.
 */
import { expect, test } from "vitest";
import { writeSettings } from "#host/core/settings/index.ts";
import { TestChat } from "#testing/chat.ts";
import { startTestHost } from "#testing/host.ts";
import { scriptModel } from "#testing/scripted-model.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { accountTokens } from "#testing/services/oauth-relay.ts";
import { SupabaseService } from "#testing/services/supabase.ts";

const model = scriptModel();
const supabase = new SupabaseService();
const server = serveForTests(supabase);
const host = startTestHost();

const write = (path: string, content: string) => ({
  tools: { write_file: { file_path: `supabase/functions/${path}`, content } },
});

test("edge functions are deployed once a turn has changed them", async () => {
  writeSettings({ supabase: accountTokens() });
  const project = await supabase.addProject("Shop");
  // The app has no files for this function, so finding it after the first turn shows that a
  // deployment leaves such functions alone.
  project.functions.set("billing", {});
  const { id } = host.addApp({ "a.txt": "" }, { supabaseProjectId: project.id });
  const chatId = host.addChat(id, { chatMode: "local-agent" });
  const chat = await TestChat.open(host.openWindow(), chatId);
  model.reply(
    write("_shared/text.ts", "export {};"),
    write("mail/index.ts", 'import "../_shared/text.ts";'),
    "Done.",
  );
  await chat.send("Send mail");
  expect([...project.functions.keys()]).toEqual(["billing", "mail"]);

  // What a stopped turn has written is deployed with the next one that ends.
  const call = model.stream();
  const stopped = await chat.submit("Add a form");
  await call.requested;
  // Set up before the tool call is sent, because the request for the next step is the sign that
  // write_file has run. Cancelling earlier could stop the turn with nothing written.
  const next = model.stream();
  const { tools } = write("form/index.ts", "");
  call.endWithToolCall("write_file", tools.write_file);
  await next.requested;
  await chat.cancel();
  await chat.completionOf(stopped);
  expect(project.functions.has("form")).toBe(false);
  model.reply("It is there.");
  await chat.send("Go on");
  expect(project.functions.has("form")).toBe(true);

  // Nothing changes in the file when the model is asked to mend this.
  server.script(/functions\/deploy/, () => new Response(null, { status: 503 }));
  model.reply(write("form/index.ts", "export {};"), "Done.");
  await chat.send("Change the form");
  expect(chat.shown.at(-1)?.content).toContain("Failed to deploy");
  model.reply("Supabase was down.");
  await chat.send("Fix the error");
  // The name alone would prove nothing, as "Go on" had already deployed an empty form/index.ts.
  // This turn wrote no file, so the failed deployment must have stayed due.
  expect(project.functions.get("form")).toMatchObject({ "form/index.ts": "export {};" });

  model.reply(write("mail/index.ts", "broken"), "Done.");
  await chat.send("Change it");
  expect(chat.shown.at(-1)?.content).toContain("Failed to bundle");
});
