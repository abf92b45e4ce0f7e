/*
 * Decides whether a request to a model is refused as a provider would do it, and builds the error
 * response. refuseModelCall tries an ordered list of rules, each with its providers, a predicate
 * and a message, and the first that matches decides. Without a match it returns undefined, and the
 * caller goes on to get an answer. The predicates read the untyped body through helpers that
 * tolerate missing fields.
 */
import { isRecord } from "#bridge/shared/json.ts";

/** A request to a model, as the rules read it. */
export interface ModelCall {
  provider: string;
  url: URL;
  /** The account's key, from any of the places where providers look for it. */
  key: string;
  model: string;
  body: Record<string, unknown>;
  /**
   * The body as it was sent. Rules that search it depend on JSON without spaces after colons and
   * commas.
   */
  text: string;
  /** The context window of a local model, in tokens. */
  contextWindow: number;
}

interface Rule {
  providers: string[];
  /**
   * 400 when absent.
   */
  status?: number;
  message: string;
  refuses(call: ModelCall): boolean;
}

/**
 * Narrower than its name: azure, vertex and ollama, which other rules mention, are not in it.
 */
const everywhere = ["openai", "anthropic", "google", "openrouter", "xai", "custom", "lmstudio"];
const local = ["ollama", "lmstudio"];

/**
 * Follows the names inwards. Once a step meets something that is not a record, the result stays
 * undefined, so a missing "reasoning" needs no check of its own.
 */
const at = (value: unknown, ...path: string[]): unknown =>
  path.reduce((inner, name) => (isRecord(inner) ? inner[name] : undefined), value);

/** What the real providers refuse, and a server that accepts everything would hide. */
const rules: Rule[] = [
  {
    providers: ["openai"],
    message: "Your organization must be verified to generate reasoning summaries.",
    refuses: ({ key, body }) =>
      key.includes("unverified") && at(body, "reasoning", "summary") !== undefined,
  },
  {
    providers: ["openai", "azure"],
    message: "Items are not persisted for organizations without data storage.",
    // Only an explicit false passes. A body that leaves "store" out is refused as soon as it holds
    // a function's output.
    refuses: ({ body, text }) => body.store !== false && text.includes('"function_call_output"'),
  },
  {
    providers: ["custom", "lmstudio"],
    message: "Unrecognized request argument supplied: reasoning_effort",
    refuses: ({ model, body }) => model === "plain" && "reasoning_effort" in body,
  },
  {
    providers: ["google"],
    status: 401,
    message: "API keys of this kind are not accepted as a query parameter.",
    refuses: ({ url }) => url.searchParams.has("key"),
  },
  {
    providers: ["google", "vertex"],
    message: "Thinking level is not supported for this model.",
    refuses: ({ url, body }) => {
      // Any level is refused for a gemini-2 model. A later "-pro" model refuses only "minimal", so
      // "low" passes there.
      const level = at(body, "generationConfig", "thinkingConfig", "thinkingLevel");
      return (
        level !== undefined &&
        (/gemini-2/.test(url.pathname) || (/-pro/.test(url.pathname) && level === "minimal"))
      );
    },
  },
  {
    providers: ["openrouter"],
    message: "Function call is missing a thought_signature.",
    refuses: ({ model, body }) =>
      model.includes("gemini") &&
      sinceLastPrompt(body.messages).some(
        (message) =>
          at(message, "tool_calls") !== undefined && at(message, "reasoning_details") === undefined,
      ),
  },
  {
    providers: ["anthropic"],
    message: "image exceeds 5 MB maximum",
    // Counts base64 characters, not bytes: 5,000,000 of them are about 3.75 MB of image.
    refuses: ({ text }) => /"data":"[^"]{5000000}/.test(text),
  },
  {
    providers: ["anthropic"],
    message: "The image was specified using the image/png media type, but is another.",
    // Looks at how the base64 data begins, and only where "data" directly follows "media_type".
    refuses: ({ text }) => /"media_type":"image\/png","data":"(\/9j\/|R0lGOD|UklGR)/.test(text),
  },
  {
    providers: everywhere,
    status: 404,
    message: "The model `retired` does not exist or you do not have access to it.",
    // Some protocols name the model in the path, before a colon, and not in the body.
    refuses: ({ model, url }) => model === "retired" || url.pathname.includes("/retired:"),
  },
  {
    providers: local,
    message:
      "After the optional system message, conversation roles must alternate user and assistant roles except for tool calls and results.",
    refuses: ({ model, body }) => model === "mistral" && !alternates(body.messages),
  },
  {
    providers: local,
    message: "The prompt is longer than the context window.",
    // Reckons four characters of the whole body to a token. A window of 4096 takes 16,384
    // characters and refuses 16,385.
    refuses: ({ text, contextWindow }) => text.length / 4 > contextWindow,
  },
  {
    providers: ["ollama"],
    message: "registry.ollama.ai/library/gemma3:latest does not support tools",
    refuses: ({ model, body }) => model === "gemma3" && body.tools !== undefined,
  },
  {
    providers: ["ollama"],
    message: '"gemma3" does not support thinking',
    // An explicit false is no request for thinking, so it passes.
    refuses: ({ model, body }) => model === "gemma3" && Boolean(body.think),
  },
];

/** The calls of earlier turns are not checked. */
function sinceLastPrompt(messages: unknown): unknown[] {
  const all = Array.isArray(messages) ? messages : [];
  // The last prompt itself is included. Without any prompt the index is -1, and the slice holds
  // just the last message.
  return all.slice(all.findLastIndex((message) => at(message, "role") === "user"));
}

/**
 * System messages, tool results and tool calls are left out before the places are counted. User,
 * tool call, tool result, assistant, user thus counts as user, assistant, user and passes; two
 * user messages in a row fail. An empty list passes.
 */
function alternates(messages: unknown): boolean {
  const talk = (Array.isArray(messages) ? messages : []).filter(
    (message) =>
      at(message, "role") !== "system" &&
      at(message, "role") !== "tool" &&
      !at(message, "tool_calls"),
  );
  return talk.every(
    (message, index) => at(message, "role") === (index % 2 === 0 ? "user" : "assistant"),
  );
}

export function refuseModelCall(call: ModelCall): Response | undefined {
  // MiniMax keeps status 200 for all that it says.
  if (call.provider === "minimax" && call.key.includes("wrong"))
    return Response.json({ base_resp: { status_code: 1004, status_msg: "login fail" } });
  // The order of the rules matters when several apply: an overlong mistral prompt with wrong roles
  // gets the message about roles.
  const rule = rules.find(
    ({ providers, refuses }) => providers.includes(call.provider) && refuses(call),
  );
  if (!rule) return undefined;
  const { message, status = 400 } = rule;
  // Ollama's errors are a bare string, the others' an object.
  const error = call.provider === "ollama" ? message : { message, type: "invalid_request_error" };
  return Response.json({ error }, { status });
}
