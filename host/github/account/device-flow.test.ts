import { beforeEach, expect, test, vi } from "vitest";
import { connectionFlowContracts } from "#bridge/contracts/connection-flow.ts";
import { connectionFlowController } from "#host/cloud/connection-flows/flows.ts";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";
import { getCommitAuthor } from "#host/git/commit-author.ts";
import { startTestHost } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { GitHubService, gitHubUser, gitHubUserCode } from "#testing/services/github.ts";
import { pollGitHubDeviceToken } from "./device-flow.ts";

const gitHub = new GitHubService();
const server = serveForTests(gitHub);
const host = startTestHost();

const provider = "github";
const patience = { interval: 10 };
const flow = () => connectionFlowController.getState(provider);
const reaches = (state: object) => vi.waitFor(() => expect(flow()).toMatchObject(state), patience);
const start = () =>
  host.window.request(connectionFlowContracts.start, {
    provider,
    expectedRevision: flow().revision,
  });

beforeEach(() => {
  // Polling goes on until a test sets this to null, so a flow cannot connect before its test wants
  // it to.
  gitHub.deviceError = "authorization_pending";
  writeSettings({ githubAccessToken: undefined });
  server.reset();
});

test("an authorized code stores the token, and commits carry the user's address", async () => {
  await start();
  await reaches({ status: "awaiting-return", userCode: gitHubUserCode });
  gitHub.deviceError = null;
  await reaches({ status: "connected" });
  expect(readSettings().githubAccessToken?.value).toBe(gitHubUser.token);
  await vi.waitFor(
    async () => expect((await getCommitAuthor()).email).toBe(gitHubUser.email),
    patience,
  );
});

// The bodies arrive with status 200, so the flow has to recognise a refusal by its fields. An
// unknown error such as "x" ends as `token_invalid`, while a body without `error` throws and ends
// as `network`.
test.each([
  [/access_token/, { error: "expired_token" }, "timeout", "Verification code expired"],
  [/access_token/, { error: "access_denied" }, "user_cancelled", "Authorization denied by user."],
  [/access_token/, { error: "x", error_description: "Why" }, "token_invalid", "error: Why"],
  [/access_token/, {}, "network", "during polling: Unknown response structure: {}"],
  [/device\/code/, { error: "x", error_description: "Why" }, "network", "GitHub API Error: Why"],
])("fails when %s returns %j", async (path, body, reason, message) => {
  server.script(path, () => Response.json(body));
  await start();
  await reaches({ status: "failed", reason, message: expect.stringContaining(message) });
  expect(readSettings().githubAccessToken).toBeUndefined();
});

test("cancelling ends the request that is under way", async () => {
  const poll = Promise.withResolvers<Request>();
  // This answer never comes, so only the abort can end the request.
  server.script(/access_token/, (request) => new Promise(() => poll.resolve(request)));
  const { invocationRef } = await start();
  const request = await poll.promise;
  await host.window.request(connectionFlowContracts.cancel, { provider, invocationRef });
  await vi.waitUntil(() => request.signal.aborted, patience);
  expect(flow().status).toBe("cancelled");
});

test("each request to slow down adds five seconds for good", async () => {
  for (const error of ["slow_down", "authorization_pending", "slow_down"])
    server.script(/access_token/, () => Response.json({ error }));
  gitHub.deviceError = null;
  const waits: number[] = [];
  const wait = async (seconds: number) => void waits.push(seconds);
  await pollGitHubDeviceToken({ device_code: "d" }, new AbortController().signal, wait);
  // Without an interval the first wait is 5; `slow_down` makes it 10, a pending answer leaves it
  // at 10, and the second `slow_down` makes it 15, after which the token arrives.
  expect(waits).toEqual([5, 10, 10, 15]);
});
