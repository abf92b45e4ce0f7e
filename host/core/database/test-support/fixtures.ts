/*
 * Writes rows through the raw SQL client, handing the id of each inserted app and chat down to the
 * rows beneath it.
 */
import type { Database } from "../index.ts";

const sentence = "Please make the header sticky and keep the colours of the start page. ";

/** Fills an open database with one app and its chats, for tests and benchmarks of a long history. */
export function addChatHistory(
  { $client }: Database,
  { chats, messagesPerChat }: { chats: number; messagesPerChat: number },
): void {
  const addApp = $client.prepare("INSERT INTO apps (name, path) VALUES ('Shop', 'shop')");
  const addChat = $client.prepare("INSERT INTO chats (app_id, title, created_at) VALUES (?, ?, ?)");
  const addMessage = $client.prepare(
    "INSERT INTO messages (chat_id, role, content, created_at) VALUES (?, ?, ?, ?)",
  );
  // One transaction holds every insert, so a failing one leaves none behind, and a long history is
  // not committed row by row.
  $client.transaction(() => {
    const app = addApp.run().lastInsertRowid;
    for (let chat = 1; chat <= chats; chat++) {
      // Seconds, one hour between chats: chat 1 begins at 1700003600. Messages follow ten seconds
      // apart, so message 360 falls on the start of the next chat.
      const begun = 1_700_000_000 + chat * 3600;
      const id = addChat.run(app, `Chat ${chat}`, begun).lastInsertRowid;
      for (let message = 0; message < messagesPerChat; message++) {
        // Answers are longer than questions.
        const [role, length] = message % 2 === 0 ? ["user", 1] : ["assistant", 20];
        const content = `${chat}.${message} ${sentence.repeat(length)}`;
        addMessage.run(id, role, content, begun + message * 10);
      }
    }
  })();
}
