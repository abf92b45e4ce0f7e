import { isRecord } from "#bridge/shared/json.ts";

/** What a request can do without, and the words in which servers refuse it. */
const optionalFields = {
  // OpenAI gives summaries only to organisations that it has verified.
  "reasoning.summary": /reasoning.summar/i,
  "reasoning.effort": /reasoning.effort/i,
  reasoning_effort: /reasoning|thinking/i,
  "generationConfig.thinkingConfig": /thinking/i,
  thinking: /thinking/i,
  "output_config.effort": /effort/i,
  temperature: /temperature/i,
};

/** By key, address and model, until the application ends, since each refusal costs a request. */
const refusedFields = new Map<string, string[]>();

/** Sends a request again without an optional field that its server refuses, and later ones too. */
export function withoutRefusedFields(send: typeof fetch, apiKey: string | undefined): typeof fetch {
  return async (input, init) => {
    if (typeof init?.body !== "string" || !init.body.startsWith("{")) return send(input, init);
    const body: unknown = JSON.parse(init.body);
    const url = input instanceof Request ? input.url : String(input);
    const key = [apiKey, url, isRecord(body) && body.model].join(" ");
    const refused = refusedFields.get(key) ?? [];
    const isChanged = refused.filter((path) => removeField(body, path)).length > 0;
    let response = await send(input, isChanged ? { ...init, body: JSON.stringify(body) } : init);

    const removed: string[] = [];
    while (response.status === 400 || response.status === 422) {
      const refusal = await response.clone().text();
      const field = Object.entries(optionalFields).find(
        ([path, words]) => words.test(refusal) && removeField(body, path),
      );
      if (!field) break;
      removed.push(field[0]);
      response = await send(input, { ...init, body: JSON.stringify(body) });
    }
    // The refusal may have been about something else that has such a word in its name.
    if (response.ok && removed.length > 0) refusedFields.set(key, [...refused, ...removed]);
    return response;
  };
}

/** False if the field is not there. */
function removeField(body: unknown, path: string): boolean {
  const [name = "", inner] = path.split(".");
  if (!isRecord(body) || body[name] === undefined) return false;
  if (inner !== undefined) return removeField(body[name], inner);
  return delete body[name];
}
