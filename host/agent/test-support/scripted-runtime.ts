// A module that stands in for the external runtime. Each test says what its sessions do.
import { EventEmitter, on, once } from "node:events";
import type { LanguageModelV4 } from "@ai-sdk/provider";
import type {
  OpenCodeEvent,
  OpenCodeModelRef,
  OpenCodeModule,
  OpenCodePluginHost,
  OpenCodeRuntime,
} from "../sub-agents/opencode/module.ts";

type SessionOptions = Parameters<OpenCodeRuntime["createSession"]>[0];
/**
 * The session id is left out because publish adds it to each event, so a script can't send an
 * event under the wrong session.
 */
type DataOf<Type> = Omit<Extract<OpenCodeEvent, { type: Type }>["data"], "sessionID">;

export interface ScriptedSession extends SessionOptions {
  text: string;
  /** What the plugin lends for the session's slot. */
  language: LanguageModelV4 | undefined;
  emit<Type extends OpenCodeEvent["type"]>(type: Type, data: DataOf<Type>): void;
  /** Resolves with the decision. */
  askPermission(action: string, resources: string[]): Promise<unknown>;
}

/**
 * State shared between a test and each runtime that it opens. A runtime reads execute at each
 * prompt and hasBuiltInProvider at each lookup, so a test may change them after opening it.
 * Nothing here resets them, so a changed value stays for the next test in the same process.
 */
export const scriptedRuntime = {
  execute: async (_session: ScriptedSession): Promise<void> => {},
  hasBuiltInProvider: true,
  sessions: new Map<string, SessionOptions>(),
  openRuntimes: 0,
};

/** @public The host imports this file by its path. */
export const createRuntime: OpenCodeModule["createRuntime"] = async ({ plugins }) => {
  const { sessions } = scriptedRuntime;
  const bus = new EventEmitter();
  const models: OpenCodeModelRef[] = [{ id: "own", providerID: "opencode" }];
  const hooks = new Map<
    string,
    (call: { model: OpenCodeModelRef; language?: LanguageModelV4 }) => void
  >();
  const host: OpenCodePluginHost = {
    transformProviders: (transform) =>
      transform({
        get: () =>
          scriptedRuntime.hasBuiltInProvider
            ? { provider: {}, models: new Map([["own", {}]]) }
            : undefined,
        // Added models join the array that listModels returns, after "own".
        add: (provider) => void models.push(...provider.models),
      }),
    hook: (name: string, hook) => void hooks.set(name, hook),
  };
  for (const plugin of plugins) plugin.setup(host);
  const publish = (sessionID: string, type: string, data: object) =>
    void bus.emit("event", { type, data: { ...data, sessionID } });
  scriptedRuntime.openRuntimes++;

  return {
    listModels: async () => models,
    async createSession(options) {
      const id = crypto.randomUUID();
      sessions.set(id, options);
      return { id };
    },
    // The body starts at the first read, so events published before that are lost. Later ones
    // queue up between reads.
    async *subscribe() {
      for await (const [event] of on(bus, "event")) yield event as OpenCodeEvent;
    },
    async prompt({ sessionID, text }) {
      const options = sessions.get(sessionID)!;
      // The hook answers by writing into this object, so language is read from it after the hook
      // has run. Without a hook it stays undefined.
      const lent = { model: options.model, language: undefined };
      hooks.get("language")?.(lent);
      // A subscriber that ignores the session id would take this failure for its own and end too
      // early.
      publish("another session", "session.execution.failed", { error: "Not ours" });
      // Not awaited, so prompt resolves while the script may still be running, and results arrive
      // as events.
      void scriptedRuntime.execute({
        ...options,
        text,
        language: lent.language,
        emit: (type, data) => publish(sessionID, type, data),
        async askPermission(action, resources) {
          // Listening must start before the question goes out: the emitter keeps nothing for late
          // listeners, and a reply that came first would leave this promise pending.
          const reply = once(bus, `reply ${sessionID}`);
          publish(sessionID, "permission.asked", { id: "p", action, resources });
          return (await reply)[0] as unknown;
        },
      });
    },
    interrupt: async ({ sessionID }) => publish(sessionID, "session.execution.interrupted", {}),
    // The event name holds only the session, so one reply settles every open question of that
    // session.
    replyToPermission: async ({ sessionID, decision }) =>
      void bus.emit(`reply ${sessionID}`, decision),
    removeSession: async ({ sessionID }) => void sessions.delete(sessionID),
    async close() {
      scriptedRuntime.openRuntimes--;
    },
  };
};
