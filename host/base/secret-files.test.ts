import { expect, test } from "vitest";
import {
  hiddenName,
  isSecretPath,
  maskPastedKeys,
  maskPrinted,
  maskSecrets,
} from "./secret-files.ts";

const withoutNames = (text: string) => text.replaceAll(hiddenName, "");

test.each([
  ["LEVEL=debug  # noisy", "LEVEL=[redacted]  # noisy"],
  ["export A = 'x#y'\r\nB: two words\r\n", "export A = '[redacted]'\r\nB: [redacted]\r\n"],
  ['EMPTY=""\nNONE=\n\n  # note', 'EMPTY=""\nNONE=\n\n  # note'],
  [
    'KEY="one\n# two \\" \nC=three" # end\nD=4',
    'KEY="[redacted]\n[redacted]\n[redacted]" # end\nD=[redacted]',
  ],
  ['OPEN="never closed\nstray secret', 'OPEN="[redacted]\n[redacted]'],
  ["not an assignment=secret", "[redacted]"],
  ["A=pass#word\nB=#ff # red\nC= # none", "A=[redacted]\nB=[redacted] # red\nC= # none"],
  [
    "#A=live-key\n# export B = 'x y'\nC=1 # D=2\n# Get A= from the site.\n#E=",
    "#A=[redacted]\n# export B = '[redacted]'\nC=[redacted] # D=[redacted]\n# Get A= from the site.\n#E=",
  ],
])("redacts %j", (text, expected) => {
  expect(withoutNames(maskSecrets(text, ".env"))).toBe(expected);
});

const key = "-----BEGIN PRIVATE KEY-----\nMIIE\nvQ==\n-----END PRIVATE KEY-----";

test.each([
  ["server.key", "0123abcd", "[redacted]"],
  [".dev.vars", "TOKEN=abc", "TOKEN=[redacted]"],
  [".npmrc", "//npm.example.com/:_authToken=abc", "[redacted]"],
  [".env_old", "TOKEN=abc", "TOKEN=[redacted]"],
  [".npmrc.bak", "_authToken=abc", "_authToken=[redacted]"],
  [".aws/credentials~", "key = abc", "key = [redacted]"],
  [".pgpass", "db.example.com:5432:shop:ann:abc", "[redacted]"],
  ["config/secrets.yml", "web:\n  key: abc", "[redacted]\n  key: [redacted]"],
  [".git/config", "\turl = https://ann:abc@example.com/a.git", "\turl = [redacted]"],
  [".aws/config", "aws_secret_access_key = abc", "aws_secret_access_key = [redacted]"],
  [".config/gh/hosts.yml", "a.com:\n  oauth_token: abc", "[redacted]\n  oauth_token: [redacted]"],
  [".config/glab-cli/config.yml", "token: abc", "token: [redacted]"],
  [".cargo/credentials.toml", 'token = "abc"', 'token = "[redacted]"'],
  [".my.cnf", "password=abc", "password=[redacted]"],
  [".sentryclirc", "token=abc", "token=[redacted]"],
  ["android/key.properties", "storePassword=abc", "storePassword=[redacted]"],
  ["kubeconfig", "    token: abc", "    token: [redacted]"],
  [".credentials.json", '{"a":"abc"}', '{"a":"[redacted]"}'],
  ["token.json", '{"refresh_token":"abc"}', '{"refresh_token":"[redacted]"}'],
  ["token.json", '{"symbol":"TEA"}', '{"symbol":"TEA"}'],
  ["vscode/sftp.json", '{"password":"abc"}', '{"password":"[redacted]"}'],
  ["src/config", "url = /", "url = /"],
  ["application_default_credentials.json", '{"a":"abc"}', '{"a":"[redacted]"}'],
  [
    "client_secret_1.json",
    '{"web": {"id": "a", "ports": [1]}}',
    '{"web": {"id": "[redacted]", "ports": [[redacted]]}}',
  ],
  [
    "notes.md",
    `The key:\n${key}\nEnd`,
    "The key:\n[redacted]\n[redacted]\n[redacted]\n[redacted]\nEnd",
  ],
  [
    "shop-1a2b.json",
    JSON.stringify({ private_key: key, id: 1 }),
    '{"private_key":"[redacted]","id":1}',
  ],
  ["cut.txt", key.slice(0, 30), "[redacted]\n[redacted]"],
  ["readme.md", "PUBLIC KEY=abc", "PUBLIC KEY=abc"],
  ["web/.env.local.example", "PORT=3000", "PORT=3000"],
])("a model sees of %s no secret", (path, text, expected) => {
  const shown = maskSecrets(text, path);
  expect(withoutNames(shown)).toBe(expected);
  expect(maskSecrets(shown, path)).toBe(shown);
});

test("recognizes files of secrets by the last segment of their path", () => {
  expect([".env", "a\\.ENV.local", ".envrc", "attachments:.env"].every(isSecretPath)).toBe(true);
  expect([".environment", "env.ts", ".env/x", "keys.ts"].some(isSecretPath)).toBe(false);
});

test("hides the token in the address of a remote, and no name", () => {
  const print = (user: string) => `origin\thttps://${user}@github.com/ann/shop.git (fetch)`;
  for (const token of ["ghp_abc", "github_pat_11AB_cd"])
    expect(maskPrinted(print(token))).toBe(print("[redacted]"));
  expect(maskPrinted(print("ann"))).toBe(print("ann"));
});

test("hides keys in the words of the user", () => {
  const keys = ["sk_test_51Habcdefghij0123456", "0123456789abcdef0123456789abcdef"];
  for (const pasted of keys)
    expect(maskPastedKeys(`Use ${pasted}, please`)).toBe("Use [redacted], please");
  const address = "Connect postgres://ann:abc@localhost/shop";
  expect(maskPastedKeys(address)).toBe("Connect postgres://ann:[redacted]@localhost/shop");
  const others = "Internationalize report-2026-12-30.xlsx and src/pages/Page2.tsx";
  expect(maskPastedKeys(others)).toBe(others);
});
