import { afterEach, beforeEach, expect, test } from "vitest";
import { closeDatabase, db, initializeDatabase, mcpServers } from "../database/index.ts";
import { encryptStoredMcpSecrets, type SecretRecords } from "./mcp-secrets.ts";

type SecretMap = Record<string, string>;

const base64 = (text: string) => Buffer.from(text).toString("base64");
const tagged = (map: SecretMap) => `plain:${base64(JSON.stringify(map))}`;
const sealed = (map: SecretMap) => `sealed:${base64(JSON.stringify(map))}`;

const store = (available: boolean): SecretRecords => ({
  isSecretEncryptionAvailable: () => available,
  encryptSecretRecord: (map) => map && (available ? sealed(map) : tagged(map)),
  decryptSecretRecord: (stored) => {
    const [form, content] = stored?.split(":") ?? [];
    const readable = form === "plain" || (form === "sealed" && available);
    return readable && content ? JSON.parse(Buffer.from(content, "base64").toString()) : null;
  },
});

beforeEach(() => void initializeDatabase(":memory:"));
afterEach(closeDatabase);

const map = { KEY: "1", TOKEN: "2" };
const reordered = { TOKEN: "2", KEY: "1" };
const other = { KEY: "3" };
const empty = {};

test.each<
  [
    what: string,
    available: boolean,
    before: [plain: SecretMap | null, encrypted: string | null],
    after: [plain: SecretMap | null, encrypted: string | null],
  ]
>([
  ["plain text only", true, [map, null], [null, sealed(map)]],
  ["a current copy", true, [reordered, sealed(map)], [null, sealed(map)]],
  ["an outdated copy", true, [other, sealed(map)], [null, sealed(other)]],
  ["an unreadable copy", true, [map, "broken"], [null, sealed(map)]],
  ["a copy made without a store", true, [map, tagged(map)], [null, sealed(map)]],
  ["the same, still without a store", false, [reordered, tagged(map)], [null, tagged(map)]],
  ["an outdated copy, without a store", false, [other, tagged(map)], [null, tagged(other)]],
  ["an emptied map", true, [empty, sealed(map)], [empty, null]],
  ["an empty map", true, [empty, null], [empty, null]],
  ["only a copy made without a store", true, [null, tagged(map)], [null, sealed(map)]],
  ["the same, still without a store", false, [null, tagged(map)], [null, tagged(map)]],
  ["only an encrypted copy", true, [null, sealed(map)], [null, sealed(map)]],
])("%s", (_what, available, [plain, encrypted], [plainAfter, encryptedAfter]) => {
  const values = { envJson: plain, envEncrypted: encrypted };
  const headers = { headersJson: plain, headersEncrypted: encrypted };
  db.insert(mcpServers)
    .values([
      { name: "a", transport: "stdio", ...values },
      { name: "b", transport: "http", ...headers },
    ])
    .run();
  const changes = plain !== plainAfter || encrypted !== encryptedAfter;
  expect(encryptStoredMcpSecrets(store(available))).toBe(changes ? 2 : 0);
  expect(db.query.mcpServers.findMany().sync()).toMatchObject([
    { envJson: plainAfter, envEncrypted: encryptedAfter, headersJson: null },
    { headersJson: plainAfter, headersEncrypted: encryptedAfter, envJson: null },
  ]);
  expect(encryptStoredMcpSecrets(store(available))).toBe(0);
});

test("an edit made meanwhile stays", () => {
  db.insert(mcpServers).values({ name: "a", transport: "stdio", envJson: map }).run();
  const secrets = store(true);
  const edited = { envJson: null, envEncrypted: sealed(other) };
  const changed = encryptStoredMcpSecrets({
    ...secrets,
    encryptSecretRecord: (record) => {
      db.update(mcpServers).set(edited).run();
      return secrets.encryptSecretRecord(record);
    },
  });
  expect(changed).toBe(0);
  expect(db.query.mcpServers.findFirst().sync()).toMatchObject(edited);
});
