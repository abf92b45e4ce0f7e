/*
 * Times the opening of a filled database through initializeDatabase beside a bare better-sqlite3
 * connection to the same file. The file is filled once in a temporary folder, then opened ten
 * times each way, in turn, so that a slow moment of the machine touches both series alike. The
 * medians of both series make the one figure returned.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Sqlite from "better-sqlite3";
import { addChatHistory } from "../host/core/database/test-support/fixtures.ts";
import { closeDatabase, initializeDatabase } from "../host/core/database/index.ts";
import { type Figure, median, timed } from "./measure.ts";

/** Opening the database of someone who has worked with the application for years. */
export async function benchmarkDatabase(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), "morvint-bench-"));
  const file = join(folder, "morvint.db");
  // Filled outside the timing; 1,000 chats of 100 messages come to 100,000 messages.
  addChatHistory(initializeDatabase(file), { chats: 1_000, messagesPerChat: 100 });
  closeDatabase();
  const ours: number[] = [];
  const bare: number[] = [];
  for (let run = 0; run < 10; run++) {
    ours.push(await timed(() => initializeDatabase(file)));
    closeDatabase();
    // Declared outside the timed callback so that closing the connection does not count as opening
    // it.
    let connection: Sqlite.Database | undefined;
    bare.push(
      await timed(() => {
        connection = new Sqlite(file);
        // SQLite reads the schema only when a statement needs it, so without a query the bare
        // opening would leave that work out.
        connection.prepare("SELECT count(*) FROM apps").get();
      }),
    );
    connection?.close();
  }
  rmSync(folder, { recursive: true, force: true });
  return [
    {
      what: "open 1,000 chats with 100 messages each | bare SQLite",
      ours: median(ours),
      bare: median(bare),
      unit: "ms",
    },
  ];
}
