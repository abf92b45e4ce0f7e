/*
 * Kills a process that writes to a database, in several rounds on the same file, and checks after
 * each kill what is left. The child prints the number of every chat it has stored, so the parent
 * knows what must be there at least. As the file is kept between rounds, each child also starts
 * from what the last kill and the checks after it left.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, test } from "vitest";
import { openDatabase } from "./open.ts";

const rounds = 12;
const messagesPerChat = 3;

/** Reports that it begins, then every chat that is stored. */
const writer = `
  import { writeSync } from "node:fs";
  import { apps, chats, initializeDatabase, messages } from "#host/core/database/index.ts";
  writeSync(1, "0 ");
  const db = initializeDatabase(process.argv[1]);
  const app = db.insert(apps).values({ name: "Shop", path: "shop" }).returning().get();
  while (true) {
    const stored = db.transaction((tx) => {
      const chat = tx.insert(chats).values({ appId: app.id }).returning().get();
      for (let i = 0; i < ${messagesPerChat}; i++) {
        tx.insert(messages).values({ chatId: chat.id, role: "user", content: "x".repeat(5000) }).run();
      }
      return chat.id;
    });
    writeSync(1, stored + " ");
  }
`;

test("a killed host loses nothing that was stored, and leaves nothing half done", async () => {
  const folder = mkdtempSync(join(tmpdir(), "database-kill-"));
  const path = join(folder, "morvint.db");
  let reported = 0;
  for (let round = 0; round < rounds; round++) {
    // Code given with `-e` has no file of its own, so its `#host` import is resolved from the
    // working directory. The path arrives as `process.argv[1]`.
    const child = spawn(process.execPath, ["--input-type=module", "-e", writer, path], {
      cwd: join(import.meta.dirname, "../../.."),
      stdio: ["ignore", "pipe", "ignore"],
    });
    let output = "";
    child.stdout.setEncoding("utf8").on("data", (text: string) => (output += text));
    // Listened for before the kill, so that the event can't be missed. It comes once the output
    // has ended, too.
    const closed = once(child, "close");
    await once(child.stdout, "data");
    // The first rounds end while the tables are still being created, the others after some chats.
    await wait(round * 10);
    // The text "0 5 6 " splits into four parts, the last one empty. A least of 6 therefore means
    // the zero and four chats, while 1 is met at once.
    const least = round < rounds / 2 ? 1 : round;
    while (output.split(" ").length < least) await once(child.stdout, "data");
    child.kill("SIGKILL");
    await closed;
    // The last number may be cut off.
    reported = Math.max(reported, Number(output.split(" ").at(-2)));

    const { $client } = openDatabase(path);
    const value = (sql: string) => $client.prepare(sql).pluck().get();
    expect(value("PRAGMA integrity_check")).toBe("ok");
    // The kill may fall between the commit of a chat and its report, so there can be more chats
    // than reported, but not fewer.
    expect(value("SELECT coalesce(max(id), 0) FROM chats")).toBeGreaterThanOrEqual(reported);
    expect(value("SELECT count(*) FROM messages")).toBe(
      messagesPerChat * Number(value("SELECT count(*) FROM chats")),
    );
    $client.close();
  }
  // Had no child ever stored a chat, the checks above would hold for empty tables and prove
  // nothing.
  expect(reported).toBeGreaterThan(0);
  rmSync(folder, { recursive: true });
});
