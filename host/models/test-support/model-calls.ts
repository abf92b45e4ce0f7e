import { isStepCount, type ModelMessage, type UserContent, streamText, tool } from "ai";
import { afterEach, vi } from "vitest";
import { z } from "zod";
import type { ModelSelection, UserSettings } from "#bridge/shared/settings-record.ts";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";
import { startTestHost } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { ModelService } from "#testing/services/models.ts";
import { getModelClient } from "../clients/model-client.ts";
import { buildProviderOptions, type ProviderOptionsInput } from "../clients/provider-options.ts";
import { lengthOnlyTextOutput } from "../text-stream.ts";

// The developer's own keys must neither decide a test nor be sent anywhere.
vi.mock("#host/base/login-shell.ts", async (original) => ({
  ...(await original<object>()),
  getShellEnvVar: async (name: string) => loginShell[name],
}));

/** What the user's login shell exports in this test. */
export let loginShell: Record<string, string> = {};

/** The host and the model server, with no key, fixture or variable left from an earlier test. */
export function startModelTests() {
  const models = new ModelService();
  const server = serveForTests(models);
  const host = startTestHost();
  afterEach(() => {
    vi.useRealTimers();
    vi.unstubAllEnvs();
    loginShell = {};
    server.reset();
    models.mock.clearFixtures();
    writeSettings({ providerSettings: {} });
  });
  /** The requests to models, oldest first, with their parsed bodies. */
  const calls = () =>
    server.requests
      .filter(({ body }) => body.startsWith("{"))
      .map((request) => ({
        ...request,
        body: JSON.parse(request.body) as Record<string, unknown>,
      }));
  return { mock: models.mock, server, host, calls, modelsUrl: () => `${server.url}/models/v1` };
}

export const keysFor = (...providers: string[]): UserSettings["providerSettings"] =>
  Object.fromEntries(providers.map((id) => [id, { apiKey: { value: `key-of-${id}` } }]));

interface StreamedTurn extends Partial<ProviderOptionsInput> {
  effortLevel?: string;
  messages?: ModelMessage[];
}

export const user = (content: UserContent): ModelMessage => ({ role: "user", content });

/** Streams a prompt as a turn does, with one tool on offer. Throws what the stream reports. */
export async function streamTurn(
  model: ModelSelection,
  settings: Partial<UserSettings>,
  { effortLevel = "low", messages = [user("Read the file")], ...options }: StreamedTurn = {},
) {
  const modelSelection = { ...model, effortLevel };
  const { modelClient, isEngineEnabled } = await getModelClient(
    model,
    { ...readSettings(), ...settings },
    modelSelection,
  );
  const turn = { text: "", reasoning: "", filesRead: [] as string[], isEngineEnabled };
  const { stream } = streamText({
    model: modelClient.model,
    messages,
    output: lengthOnlyTextOutput(),
    providerOptions: buildProviderOptions({
      velkrinStudioAppId: 7,
      ...modelClient,
      ...options,
    }),
    tools: {
      read_file: tool({
        inputSchema: z.object({ path: z.string() }),
        execute: ({ path }) => turn.filesRead.push(path),
      }),
    },
    stopWhen: isStepCount(3),
    maxRetries: 0,
    onError: () => {},
  });
  for await (const part of stream) {
    if (part.type === "error") throw part.error;
    if (part.type === "text-delta") turn.text += part.text;
    if (part.type === "reasoning-delta") turn.reasoning += part.text;
  }
  return turn;
}
