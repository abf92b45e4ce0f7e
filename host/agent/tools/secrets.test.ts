import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, symlinkSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { z } from "zod";
import { extractCodebase } from "#host/chat/codebase/extract-codebase.ts";
import { type RunningApp, runningApps } from "#host/runner/servers/running-apps.ts";
import { startTestHost } from "#testing/host.ts";
import { noServices, startTestTurn } from "../test-support/test-turn.ts";
import { installTypeScript } from "../test-support/test-typescript.ts";
import type { AgentTool } from "../tool-set/tool.ts";
import { listCatalogTools } from "./index.ts";

const host = startTestHost();

const secret = "Kq7vX2mPz9";
const key = `-----BEGIN PRIVATE KEY-----\nMIIE\n${secret}\n-----END PRIVATE KEY-----`;
const secretFiles = {
  ".env": `A=1\nTOKEN=${secret}`,
  ".dev.vars": `TOKEN="${secret}"`,
  ".npmrc": `//npm.example.com/:_authToken=${secret}`,
  "server.key": secret,
  "src/shop-1a2b.json": JSON.stringify({ type: "service_account", private_key: key }, null, 2),
  "server/key.ts": `export const key = \`${key}\`;`,
  "notes.md": `The key of the server:\n${key}`,
  "tsconfig.json": '{ "extends": "./.env" }',
  "README.md": "A shop",
};
const paths = Object.keys(secretFiles);

/** All that a model could ask of these tools to get at the secrets. */
const questions: Record<string, object[]> = {
  list_files: [{}],
  read_file: paths.flatMap((file_path) =>
    [1, 2, 3, 4].map((start_line_one_indexed) => ({ file_path, start_line_one_indexed })),
  ),
  grep: [{ query: secret }, ...paths.map((path) => ({ query: secret.slice(0, 3), path }))],
  code_search: [{ query: secret }],
  git_status: [{}],
  git_diff: [{}, ...paths.map((file_path) => ({ file_path, context_lines: 0 }))],
  git_log: [{}],
  git_show_commit: [{ revision: "HEAD" }],
  git_show_file: paths.map((file_path) => ({ revision: "HEAD", file_path })),
  // By a link to a file of secrets, and by the compiler, which quotes what it can't read.
  read_logs: [{}],
  run_type_checks: [{}],
  // Changed by the script, so that nothing could find it in the result.
  execute_sandbox_script: paths.map((path) => ({
    script: `const all = [
      await read_file("${path}"),
      await read_file("${path}", { start: 3, length: 200 }),
      atob(await read_file("${path}", { encoding: "base64" })),
    ].join(); [...all].join("|")`,
  })),
};

/** As a development server hands out whatever lies in the project's folder, also as a module. */
const addresses = [...paths, "variables.js"].flatMap((path) => [
  path,
  `base/${path}?raw`,
  path.replace("e", "%65"),
  path.replace(/\.(json|ts)$/, "?import"),
  `@id/~/${path}`,
]);

/** Any other tool is asked for each file, in every text that it takes. */
function questionsFor({ name, input }: AgentTool): object[] {
  const { properties = {} } = z.toJSONSchema(input, { io: "input", unrepresentable: "any" });
  const texts = Object.entries(properties).filter(
    ([, field]) => typeof field === "object" && field.type === "string" && !field.enum,
  );
  const inputs = paths.map((path) => Object.fromEntries(texts.map(([field]) => [field, path])));
  const isAsked = texts.length > 0 && input.safeParse(inputs[0]).success;
  expect(isAsked, `Add to this file what could get ${name} to show a secret`).toBe(true);
  return inputs;
}

/** Tools that read no files of a project's own choice, or only code. */
const others = [
  "browser_automation",
  "explore_chat_history",
  "explore_code",
  "list_mcp_servers",
  "list_skills",
  "planning_questionnaire",
  "read_chat",
  "read_guide",
  "read_office_file",
  "read_office_template",
  "read_skill",
  "search_chats",
  "set_chat_summary",
  "update_todos",
  "web_search",
];

test("no tool that reads shows a model a secret of the project", async () => {
  const known = [...Object.keys(questions), "web_crawl", "web_fetch", ...others];
  const further = listCatalogTools(noServices)
    .filter(({ name, effect }) => effect === "reads" && !known.includes(name))
    .map((tool) => [tool.name, questionsFor(tool)] as const);

  const app = host.addApp(secretFiles);
  app.write(
    Object.fromEntries(Object.entries(secretFiles).map(([path, text]) => [path, `${text}\n`])),
  );
  mkdirSync(join(app.folder, "logs"));
  symlinkSync("../.env", join(app.folder, "logs/main.log"));
  installTypeScript(app.folder, 6);
  const { call } = startTestTurn(host, app, { settings: { enableSandboxScriptExecution: true } });
  const server = createServer(({ url = "" }, response) => {
    const path = decodeURIComponent(url.replace(/^\/(base\/|@id\/~\/)?|\?.*/g, ""));
    const file = [path, `${path}.json`, `${path}.ts`].find((one) =>
      existsSync(join(app.folder, one)),
    );
    const variables = path === "variables.js" && `import.meta.env = { TOKEN: "${secret}" }`;
    response.end(variables || (file && readFileSync(join(app.folder, file))));
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const url = `http://localhost:${(server.address() as AddressInfo).port}`;
  runningApps.set(app.id, { mode: "host", proxy: { url, originalUrl: url } } as RunningApp);
  const pages = addresses.map((address) => ({ url: `${url}/${address}` }));
  expect(await call("web_fetch", { url: `${url}/README.md` })).toContain("A shop");

  const leaks: string[] = [];
  const all = {
    ...questions,
    ...Object.fromEntries(further),
    web_fetch: pages,
    web_crawl: pages,
  };
  for (const [name, inputs] of Object.entries(all))
    for (const input of inputs) {
      const answer = await call(name, input);
      if (
        answer
          .replaceAll("|", "")
          .replace(/"[^"]*"/, "")
          .includes(secret)
      )
        leaks.push(`${name} ${JSON.stringify(input)}: ${answer.slice(0, 200)}`);
    }
  expect(leaks).toEqual([]);

  const codebase = await extractCodebase({
    appPath: app.folder,
    chatContext: { contextPaths: [], smartContextAutoIncludes: [] },
  });
  expect(JSON.stringify(codebase)).toContain("service_account");
  expect(JSON.stringify(codebase)).not.toContain(secret);
});
